// Phones and machines of a few years ago lack it, and every call to the server asks it.
URL.parse ??= (address, base) => {
  try {
    return new URL(address, base);
  } catch {
    return null;
  }
};
