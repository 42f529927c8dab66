/** Rooms, devices and remote views for calls, as one object with callbacks. */
export {};
