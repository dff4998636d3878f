/** A picture's small copy, for lists and thumbnails; those from elsewhere have none and stay as they are. */
export const smallPicture = (address = ""): string =>
  /^\/api\/filemanager\/\w+$/.test(address) ? `${address}?size=small` : address;
