/** What has to be filled in before an approved template can go to a customer. */
import type { CaseTemplateJson } from "#schema/supportcenter/case/case_pb.js";
import { fillVariables, variablesIn } from "@/modules/messages/shared/variables";
import type { OutgoingTemplate } from "./ChatService";

export interface TemplateField {
  key: string;
  caption: string;
  /** Where the customer's own name belongs. */
  isName: boolean;
}

const GREETING = /^(olá|ola|oi|bom dia|boa tarde|boa noite|prezad[oa]s?|car[oa]s?|sr\.?|sra\.?)$/i;
const NAME = /(cliente|pessoa|contato)\.nome/;
const MOST_WORDS = 5;

/** The words before a variable say what belongs there: "O pedido {{2}}" asks for "O pedido". */
function fieldOf(body: string, key: string): TemplateField {
  const before = body.slice(0, body.search(new RegExp(`\\{\\{\\s*${key.replaceAll(".", "\\.")}\\s*\\}\\}`)));
  const words = before
    .split(/[.!?:;,}\n]\s*(?=[^.!?:;,}\n]*$)/)
    .findLast((part) => /[\p{L}\d]/u.test(part))
    ?.replace(/[^\p{L}\d%$ª°º./ -]/gu, " ")
    .trim()
    .split(/\s+/)
    .slice(-MOST_WORDS)
    .join(" ");
  const isName = NAME.test(key) || GREETING.test(words ?? "");
  const caption = isName ? "Nome do cliente" : words || (/^\d+$/.test(key) ? `Valor ${key}` : key);
  return { key, isName, caption: caption.charAt(0).toUpperCase() + caption.slice(1) };
}

/** Numbered ones in their order, which is how Meta takes them. */
export function templateFields({ body = "" }: CaseTemplateJson): TemplateField[] {
  const keys = variablesIn(body);
  if (keys.every((key) => /^\d+$/.test(key))) keys.sort((a, b) => Number(a) - Number(b));
  return keys.map((key) => fieldOf(body, key));
}

export interface FilledTemplate {
  text: string;
  template: OutgoingTemplate;
}

/** Ready to go, or nothing as long as a value is missing. */
export function filledTemplate(chosen: CaseTemplateJson, values: Record<string, string>): FilledTemplate | undefined {
  const params = templateFields(chosen).map(({ key }) => values[key]?.trim() ?? "");
  if (params.some((value) => !value)) return undefined;
  return {
    text: fillVariables(chosen.body ?? "", values),
    template: { templateName: chosen.name!, templateLanguage: chosen.language, templateParams: params },
  };
}
