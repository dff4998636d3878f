/** What customers write when the system has asked them for a number: a grade, or the number of a department. */
import { fold } from "../../core/filter.ts";

const PRAISE =
  /^(obrigad[oa]s?|muito|bem|bom|boa|otim[oa]s?|excelente|perfeit[oa]s?|maravilhos[oa]s?|atendimento|atencios[oa]s?|educad[oa]s?|simpatic[oa]s?|gentil|gentis|rapid[oa]s?|gostei|adorei|amei|parabens|valeu|abracos?|show|top|super|demais|equipe|voces?|pel[oa]|[oa]|e|foi|sao|de)$/;

export interface NumberedAnswer {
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
  const [, digits, behind = ""] = /^[\s*]*(?:(?:nota|op[cç][aã]o|n[uú]mero)\s+)?(\d{1,3})(?!\d)(.*)$/is.exec(text) ?? [];
  if (!digits) return undefined;
  const rest = behind.replace(/^\s*estrelas?\b/i, "");
  const words = fold(rest).match(/[\p{L}\p{N}]+/gu) ?? [];
  return {
    number: Number(digits),
    comment: rest.replace(/^[^\p{L}\p{N}]+/u, "").trim(),
    isAll: words.every((word) => PRAISE.test(word)),
    isApart: !words.length || /^\s*[-–,.:;!)]+\s/.test(rest) || /^\s*\n/.test(rest),
  };
}
