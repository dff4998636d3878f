import { drawPicture, searchPictures } from "../pictureBank.ts";

/** What the picture shows, if it is one of the drawn bank; in base64. */
export const knownPicture = (content: string): string | undefined => {
  const bytes = Buffer.from(content, "base64");
  return searchPictures("").find((scene) => drawPicture(scene).equals(bytes))?.title;
};
