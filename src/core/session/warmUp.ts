let fetchFirstScreen = () => {};

/** Registers the function that preloads the first screen, which the sign-in calls while the server is still busy. */
export const onWarmUp = (fetch: () => void): void => void (fetchFirstScreen = fetch);

export const warmUp = (): void => fetchFirstScreen();
