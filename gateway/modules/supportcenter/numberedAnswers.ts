/** Reads replies to questions that ask for a number: a rating, or a department. */
import { isCourtesy, wordsIn } from "../../../src/modules/supportcenter/shared/replyWords.ts";

interface NumberedAnswer {
  number: number;
  /** The text besides the number. */
  comment: string;
  /** The text has nothing but the number, thanks and praise, so that nobody has to read it. */
  isAll: boolean;
  /** The number stands by itself, as in "3, veio quebrado", and not as in "3 pães não vieram". */
  isApart: boolean;
}

/** The number of "Muito bom, nota 5!", where nothing but praise and greetings stands around it. */
function numberWithin(text: string): NumberedAnswer | undefined {
  const said = wordsIn(text).filter((word) => word !== "nota");
  const [digits, ...more] = said.filter((word) => /^\d{1,3}$/.test(word));
  if (!digits || more.length || !said.every((word) => word === digits || isCourtesy(word))) return undefined;
  return { number: Number(digits), comment: "", isAll: true, isApart: true };
}

/** Reads "5", "Nota 5!", "5 estrelas" and "5 muito atenciosos"; undefined if the text is about something else. */
export function numberedAnswer(text = ""): NumberedAnswer | undefined {
  const [, digits, behind = ""] =
    /^[\s*]*(?:(?:nota|op[cç][aã]o|n[uú]mero)\s+)?(\d{1,3})(?!\d)(.*)$/is.exec(text) ?? [];
  if (!digits) return numberWithin(text);
  const rest = behind.replace(/^\s*estrelas?\b/i, "");
  const words = wordsIn(rest);
  return {
    number: Number(digits),
    comment: rest.replace(/^[^\p{L}\p{N}]+/u, "").trim(),
    isAll: words.every(isCourtesy),
    isApart: !words.length || /^\s*[-–,.:;!)]+\s/.test(rest) || /^\s*\n/.test(rest),
  };
}
