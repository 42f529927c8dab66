/** What becomes of everything behind the person. */
export const BackgroundMode = { AS_IT_IS: 0, BLUR: 1, PICTURE: 2, COLOR: 3 } as const;
export type BackgroundMode = (typeof BackgroundMode)[keyof typeof BackgroundMode];
