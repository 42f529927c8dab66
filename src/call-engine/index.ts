/** Places, answers and ends calls. */
export {};
