/**
 * Which units a line sells: "Nº de série 356842117301015, 356842117301387". Notes have no place for serial numbers but the
 * text of an item, and whoever receives the goods reads them there.
 */
const LABEL = "Nº de série";

export const unitsText = (serialNumbers: readonly string[] = []): string =>
  serialNumbers.length ? `${LABEL} ${serialNumbers.join(", ")}` : "";

export const unitsIn = (text = ""): string[] =>
  (new RegExp(`${LABEL} (.+?)(?:\\. |\\n|$)`, "i").exec(text)?.[1] ?? "")
    .split(",")
    .map((number) => number.replace(/\s/g, ""))
    .filter(Boolean);
