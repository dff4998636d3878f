import { drawPicture, searchPictures } from "../pictureBank.ts";

/** The title of a picture, given in base64, if it is from the simulated bank. */
export const knownPicture = (content: string): string | undefined => {
  const bytes = Buffer.from(content, "base64");
  return searchPictures("").find((scene) => drawPicture(scene).equals(bytes))?.title;
};
