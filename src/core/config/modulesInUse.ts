/** Which parts of the system a company uses, for menus and forms. */
import type { ConfigJson } from "#schema/config/config_pb.js";

/** Modules whose menu is there for one line of business, by how the company names it: "Ótica", "Óticas e relojoaria", "Bar e café". */
const trades: Record<string, RegExp> = {
  otica: /^[oó]p?tica/i,
  mesas: /\b(bar|restaurante|lanchonete|padaria)\b/i,
  posto: /\bposto\b/i,
  farmacia: /^(farm[aá]cia|drogaria)/i,
};

/** What the company says holds. Until then it uses what serves every trade, and what was made for its own. */
export const usesModule = ({ modulosEmUso, ramoAtividade = "" }: ConfigJson, key: string): boolean =>
  modulosEmUso?.[key] ?? (!Object.hasOwn(trades, key) || trades[key]!.test(ramoAtividade.trim()));
