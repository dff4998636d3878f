/** What customers write when the system has asked them for a number: a grade, or the number of a department. */
import { isCourtesy, wordsIn } from "../../../src/modules/supportcenter/shared/replyWords.ts";

interface NumberedAnswer {
  number: number;
  /** What he says besides. */
  comment: string;
  /** Nothing else, or nothing but thanks and praise: nobody has to read it. */
  isAll: boolean;
  /** The number stands by itself, so that it means the answer: "3, veio quebrado", and not "3 pães não vieram". */
  isApart: boolean;
}

/** "5", "Nota 5!", "5 estrelas" and "5 muito atenciosos"; nothing where the text does not begin with a number. */
export function numberedAnswer(text = ""): NumberedAnswer | undefined {
  const [, digits, behind = ""] =
    /^[\s*]*(?:(?:nota|op[cç][aã]o|n[uú]mero)\s+)?(\d{1,3})(?!\d)(.*)$/is.exec(text) ?? [];
  if (!digits) return undefined;
  const rest = behind.replace(/^\s*estrelas?\b/i, "");
  const words = wordsIn(rest);
  return {
    number: Number(digits),
    comment: rest.replace(/^[^\p{L}\p{N}]+/u, "").trim(),
    isAll: words.every(isCourtesy),
    isApart: !words.length || /^\s*[-–,.:;!)]+\s/.test(rest) || /^\s*\n/.test(rest),
  };
}
