/** Notes meet the tax rules: who buys, where, and on which day. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import { dayOf } from "../../../src/core/money/days.ts";
import { taxpayerKind } from "../../../src/modules/nfe/shared/codes.ts";
import { noteKind } from "../../../src/modules/nfe/shared/noteKinds.ts";
import type { Context } from "../../core/context.ts";
import { taxesFor, type TaxedNoteItem } from "../tax/shared/profiles.ts";
import type { Issuer } from "./shared/issuer.ts";

function taxer(
  context: Context,
  note: NfeJson,
  { uf, regime, config }: Issuer,
): (item: NfeProdutoJson) => TaxedNoteItem {
  const { pessoa = {}, localEntrega, dataHoraEmissao, tipo } = note;
  return taxesFor(context, {
    issuer: { uf, regime, destacaIbsCbs: config.dfe?.destacaIbsCbs },
    // Who buys at the counter buys here, wherever he lives.
    buyer: noteKind(tipo).isConsumerNote
      ? {}
      : { uf: localEntrega?.uf || pessoa.endUf, revenda: pessoa.revenda, contribuinte: taxpayerKind(pessoa) },
    date: dayOf(dataHoraEmissao ?? new Date()),
  });
}

const entryOf: Record<string, string> = { "5": "1", "6": "2", "7": "3" };

/** Each item with its taxes, and with the CFOP of its profile unless somebody typed another one. */
export function withTaxes(context: Context, note: NfeJson, issuer: Issuer): NfeJson {
  const taxes = taxer(context, note, issuer);
  const inward = (cfop: string) =>
    note.tipoOperacao === "e" ? (entryOf[cfop[0]] ?? cfop[0] ?? "") + cfop.slice(1) : cfop;
  const produtos = (note.produtos ?? []).map((item): NfeProdutoJson => {
    const { impostos, profile, ...told } = taxes(item);
    const usual = inward(told.cfop);
    const isUsual = !item.cfop || item.cfop === item.cadastro?.cfop;
    const estornoCredito = item.impostos?.ibsCbs?.estornoCredito;
    return {
      ...item,
      ...(isUsual && { cfop: usual, cadastro: { ...item.cadastro, cfop: usual } }),
      tributacaoId: profile?.id ?? item.tributacaoId,
      impostos: estornoCredito ? { ...impostos, ibsCbs: { ...impostos.ibsCbs, estornoCredito } } : impostos,
    };
  });
  return { ...note, produtos };
}

/** Why the tax rules do not let the note go, in words for the user. */
export const taxFaults = (context: Context, note: NfeJson, issuer: Issuer): string[] => {
  const taxes = taxer(context, note, issuer);
  return [...new Set((note.produtos ?? []).flatMap((item) => taxes(item).faltas))];
};
