/** What changes in an item when its goods go to another state than before. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { internalRate, standardRate } from "../../../src/modules/tax/shared/states.ts";

/** Updates rates after a change of the buyer's state, if they equal the usual ones of the former state; other typed taxes stay. */
export function withRatesOf(item: NfeProdutoJson, ownUf: string, from: string, to: string): NfeProdutoJson {
  const { impostos } = item;
  const icms = impostos?.icms;
  if (from === to || !impostos?.manual || !icms) return item;
  const isUsual = (rate: unknown, usual: number) => Number(rate ?? 0) > 0 && Number(rate) === usual;
  return {
    ...item,
    impostos: {
      ...impostos,
      icms: {
        ...icms,
        ...(isUsual(icms.aliquota, standardRate(ownUf, from, icms.origem)) && {
          aliquota: standardRate(ownUf, to, icms.origem),
        }),
        ...(isUsual(icms.stAliquota, internalRate(from)) && { stAliquota: internalRate(to) }),
      },
    },
  };
}

const otherSide: Record<string, string> = { "1": "2", "2": "1", "5": "6", "6": "5" };

/** The same operation within the state in place of between states, and the other way round. */
export const acrossBorder = (cfop = ""): string => (otherSide[cfop[0] ?? ""] ?? cfop[0] ?? "") + cfop.slice(1);
