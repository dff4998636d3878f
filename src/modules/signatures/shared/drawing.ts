/** A drawn signature has at most so many points: the pad draws no more, and the gateway takes no more. */
export const MOST_WIDTH = 2000;
export const MOST_HEIGHT = 1000;
