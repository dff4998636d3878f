/** Which parts of the system a company uses, for menus and forms. */
import type { ConfigJson } from "#schema/config/config_pb.js";

/** Modules for one line of business, with what its name looks like: "Ótica", "Óticas e relojoaria", "Bar e café". */
const trades: Record<string, RegExp> = {
  otica: /^[oó]p?tica/i,
  mesas: /\b(bar|restaurante|lanchonete|padaria)\b/i,
  posto: /\bposto\b/i,
  farmacia: /^(farm[aá]cia|drogaria)/i,
};

/** Whether the company uses a module: as it has chosen, else if the module serves every trade or the company's own. */
export const usesModule = ({ modulosEmUso, ramoAtividade = "" }: ConfigJson, key: string): boolean =>
  modulosEmUso?.[key] ?? (!Object.hasOwn(trades, key) || trades[key]!.test(ramoAtividade.trim()));
