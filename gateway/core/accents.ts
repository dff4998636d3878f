/** Letters with accents as HTML and bank files name them: "&ccedil;" is a c with "cedil". */
const accents: Record<string, string> = {
  acute: "\u0301",
  grave: "\u0300",
  circ: "\u0302",
  tilde: "\u0303",
  uml: "\u0308",
  cedil: "\u0327",
};

export const accented = (letter: string, accent: string): string =>
  `${letter}${accents[accent.toLowerCase()]}`.normalize("NFC");
