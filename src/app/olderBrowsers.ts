// Polyfill for browsers of a few years ago: every call to the server uses `URL.parse`.
URL.parse ??= (address, base) => {
  try {
    return new URL(address, base);
  } catch {
    return null;
  }
};
