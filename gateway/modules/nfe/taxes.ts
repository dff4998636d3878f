/** Applies the tax rules to notes, by buyer, place and day. */
import type { NfeProdutoJson } from "#schema/nfe/item_pb.js";
import { NfeSchema, type NfeJson } from "#schema/nfe/nfe_pb.js";
import type { EstornoCreditoJson } from "#schema/nfe/reform_pb.js";
import { onlyCpfCnpj } from "../../../src/core/format/text.ts";
import { dayOf } from "../../../src/core/money/days.ts";
import type { Day } from "../../../src/core/money/dueDates.ts";
import { fromCents, proportion, sum, toCents, type Decimal } from "../../../src/core/money/money.ts";
import { keysNamed } from "../../../src/modules/nfe/shared/accessKey.ts";
import { isStockLoss, taxpayerKind } from "../../../src/modules/nfe/shared/codes.ts";
import { noteKind } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { destinationOf } from "../../../src/modules/nfe/shared/redoneItems.ts";
import { stockQuantity } from "../../../src/modules/nfe/shared/unitCost.ts";
import type { Context } from "../../core/context.ts";
import { taxesFor, type TaxedNoteItem } from "../tax/shared/profiles.ts";
import { billedConsignment } from "./shared/consigned.ts";
import type { Issuer } from "./shared/issuer.ts";
import { returnCfop } from "./shared/returnCfop.ts";

/** First day of the month of the returned note, by its key. */
function soldOn({ finalidadeEmissao, referencias = [] }: NfeJson): Day | undefined {
  const month = finalidadeEmissao === "dev" ? /^\d{2}(\d{2})(\d{2})/.exec(referencias[0]?.chave ?? "") : null;
  return month ? `20${month[1]}-${month[2]}-01` : undefined;
}

function taxer(
  context: Context,
  note: NfeJson,
  { uf, regime, config }: Issuer,
): (item: NfeProdutoJson) => TaxedNoteItem {
  const { pessoa = {}, dataHoraEmissao, tipo } = note;
  // Also the full note that takes a consumer note's place is of a sale at the counter.
  const isAtCounter = noteKind(tipo).isConsumerNote || Boolean(note.reimpressao);
  return taxesFor(context, {
    issuer: { uf, regime, destacaIbsCbs: config.dfe?.destacaIbsCbs },
    // For sales at the counter, the buyer's place is that of the company.
    buyer: isAtCounter
      ? {}
      : {
          uf: destinationOf(note),
          home: pessoa.endUf,
          revenda: pessoa.revenda,
          contribuinte: taxpayerKind(pessoa),
          isPerson: onlyCpfCnpj(pessoa.cpfCnpj).length === 11,
        },
    date: dayOf(dataHoraEmissao ?? new Date()),
    soldOn: soldOn(note),
    isEntry: note.tipoOperacao === "e",
    isWithoutIpi: isAtCounter,
  });
}

/** Purchased items that a note names, with the keys of their own notes. */
const boughtBy = (context: Context, note: NfeJson) =>
  context
    .records(NfeSchema)
    .list({ match: { tipo: "nfeentrada", chave: keysNamed(note) } })
    .flatMap(({ chave = "", produtos = [] }) => produtos.map((item) => ({ chave, item })));

const isSameProduct = (
  { produtoId, variationProductId = "", codigo }: NfeProdutoJson,
  other: NfeProdutoJson,
): boolean =>
  produtoId
    ? other.produtoId === produtoId && (other.variationProductId ?? "") === variationProductId
    : Boolean(codigo) && other.codigo === codigo;

/**
 * IBS and CBS credit from the purchase of lost goods, by quantity, from the notes that this one names. Called once for each item: several of one
 * product share its credit, also with notes that were sent before.
 */
function creditOf(context: Context, note: NfeJson): (item: NfeProdutoJson) => EstornoCreditoJson | undefined {
  const keys = keysNamed(note);
  if (!keys.length) return () => undefined;
  const bought = boughtBy(context, note);
  const earlier = context
    .records(NfeSchema)
    .list({ match: { tipo: "nfe", situacao: ["PENDENTE", "AUTORIZADA"], "referencias[*].chave": keys }, limit: 0 })
    .filter((other) => other.id !== note.id && isStockLoss(other))
    .map((other) => ({ produtos: other.produtos ?? [], bought: boughtBy(context, other) }));
  const size = (items: readonly NfeProdutoJson[]) => items.reduce((total, item) => total + stockQuantity(item), 0);
  /** Quantity that other notes have taken from these purchases: each has taken a part of all that it names. */
  const lostElsewhere = (item: NfeProdutoJson) =>
    earlier.reduce((total, other) => {
      const own = other.bought.filter((one) => isSameProduct(item, one.item));
      const whole = size(own.map((one) => one.item));
      const shared = size(own.filter(({ chave }) => keys.includes(chave)).map((one) => one.item));
      const lost = other.produtos
        .filter((one) => isSameProduct(item, one))
        .reduce((quantity, one) => quantity + Number(one.quantidade ?? 0), 0);
      return whole ? total + (Math.min(lost, whole) * shared) / whole : total;
    }, 0);
  const lostBefore = new Map<NfeProdutoJson, number>();
  return (item) => {
    const same = bought.filter((one) => isSameProduct(item, one.item)).map((one) => one.item);
    if (!same.length) return undefined;
    const whole = size(same);
    const before = lostBefore.get(same[0]!) ?? Math.min(lostElsewhere(item), whole);
    const after = Math.min(before + Number(item.quantidade ?? 0), whole);
    lostBefore.set(same[0]!, after);
    const part = (amounts: Decimal[]) => {
      const credit = toCents(sum(amounts));
      return fromCents(proportion(credit, after, whole) - proportion(credit, before, whole));
    };
    return {
      valorIbs: part(same.map(({ impostos }) => impostos?.ibsCbs?.valorIbs)),
      valorCbs: part(same.map(({ impostos }) => impostos?.ibsCbs?.cbs?.valor)),
    };
  };
}

const entryOf: Record<string, string> = { "5": "1", "6": "2", "7": "3" };

/** Adds taxes to each item, and the CFOP of its profile unless another one was typed. */
export function withTaxes(context: Context, note: NfeJson, issuer: Issuer): NfeJson {
  const taxes = taxer(context, note, issuer);
  const lost = isStockLoss(note) ? creditOf(context, note) : undefined;
  const billed = billedConsignment(context, note);
  const bought = (cfop: string) => (entryOf[cfop[0]] ?? cfop[0] ?? "") + cfop.slice(1);
  /** Profiles name the code of a sale, which the authority refuses for what comes or goes back. */
  const moved = (cfop: string) => {
    const isComing = note.tipoOperacao === "e";
    if (cfop && note.finalidadeEmissao === "dev") return returnCfop(isComing ? cfop : bought(cfop), !isComing);
    return isComing ? bought(cfop) : cfop;
  };
  const legal = new Set<string>();
  const produtos = (note.produtos ?? []).map((item): NfeProdutoJson => {
    const { impostos, profile, ...told } = taxes(item);
    // What a profile says about its reduced base, or ICMS withheld before, holds only where that is so.
    const usualCst = profile?.icmsPorRegime?.NORMAL?.cst ?? "";
    const isReduced = !/^[27]0$/.test(usualCst) || Number(impostos.icms?.reducaoBase);
    const isCharged = usualCst === "60" && Number(impostos.icms?.valor);
    if (isReduced && !isCharged) legal.add(profile?.informacoesComplementares?.trim() ?? "");
    const usual = billed(item, told.cfop) || moved(told.cfop);
    const isUsual = !item.cfop || item.cfop === item.cadastro?.cfop;
    const { estornoManual, ...typed } = item.impostos?.ibsCbs ?? {};
    const usualCredit = lost?.(item);
    const estornoCredito = estornoManual ? typed.estornoCredito : (usualCredit ?? typed.estornoCredito);
    return {
      ...item,
      ...(isUsual && { cfop: usual, cadastro: { ...item.cadastro, cfop: usual } }),
      tributacaoId: profile?.id ?? item.tributacaoId,
      impostos: estornoCredito
        ? { ...impostos, ibsCbs: { ...impostos.ibsCbs, estornoCredito, estornoManual } }
        : impostos,
    };
  });
  const informacoesFiscais = noteKind(note.tipo).isConsumerNote ? [] : [...legal].filter(Boolean);
  return { ...note, produtos, informacoesFiscais };
}

/** Errors by which the tax rules prevent sending the note, as messages. */
export const taxFaults = (context: Context, note: NfeJson, issuer: Issuer): string[] => {
  const taxes = taxer(context, note, issuer);
  return [...new Set((note.produtos ?? []).flatMap((item) => taxes(item).faltas))];
};
