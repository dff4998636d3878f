/** The fiscal tables (CFOP, NCM …) for all modules that make notes. */
import { CfopSchema, type CfopJson } from "#schema/cfop/cfop_pb.js";
import { CfopEntradaSchema, type CfopEntradaJson } from "#schema/cfopentrada/cfopentrada_pb.js";
import { NcmSchema, type NcmJson } from "#schema/ncm/ncm_pb.js";
import type { Context } from "../../../core/context.ts";
import { StandardTable } from "./standard.ts";

export const cfopTable = (context: Context) => new StandardTable<CfopJson>(context, CfopSchema, "codigo");
export const entryTable = (context: Context) =>
  new StandardTable<CfopEntradaJson>(context, CfopEntradaSchema, "sufixo");
export const ncmTable = (context: Context) => new StandardTable<NcmJson>(context, NcmSchema, "codigo");

interface EntryOperation extends Pick<CfopEntradaJson, "icmsCst" | "icmsCsosn"> {
  cfop: string;
}

const groups: Record<string, string> = { "5": "1", "6": "2", "7": "3" };

/** How the table's CFOP suffix changes with the purpose of the purchase, such as production or fixed assets. */
const counterparts: [purpose: RegExp, suffixes: Record<string, string>][] = [
  [
    /industrializa/i,
    {
      "102": "101",
      "113": "111",
      "117": "116",
      "121": "120",
      "152": "151",
      "403": "401",
      "409": "408",
      "652": "651",
    },
  ],
  [/bonificação/i, { "102": "910", "403": "910" }],
  [/ativo imobilizado/i, { "102": "551", "403": "406", "556": "551", "407": "406", "557": "552" }],
];
const ownUse = /uso e consumo|ativo imobilizado|despesa/i;

/** The CFOP for incoming goods by the supplier's CFOP and the purpose of the purchase. An unknown code keeps its suffix. */
export function entryOperation(context: Context, cfop: string, naturezaOperacao = ""): EntryOperation {
  const group = groups[cfop[0]];
  if (!group) return { cfop };
  const suffix = cfop.slice(1);
  const row = entryTable(context).find(suffix);
  const { icmsCst, icmsCsosn } = row ?? {};
  const entered = (ownUse.test(naturezaOperacao) && row?.sufixoUsoConsumo) || row?.sufixoEntrada || suffix;
  const [, own = {}] = counterparts.find(([purpose]) => purpose.test(naturezaOperacao)) ?? [];
  return { cfop: group + (own[entered] ?? entered), icmsCst, icmsCsosn };
}
