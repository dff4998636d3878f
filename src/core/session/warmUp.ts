let fetchFirstScreen = () => {};

/** Start-up says what the first screen needs; the sign-in asks for it while the server is still busy. */
export const onWarmUp = (fetch: () => void): void => void (fetchFirstScreen = fetch);

export const warmUp = (): void => fetchFirstScreen();
