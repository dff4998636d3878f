/** Notes of return, made from the notes with which the goods came, and never for more than is left. */
import type { ImpostoIcmsJson, ItemRastroJson, NfeProdutoJson } from "#schema/nfe/item_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { GerarDevolucaoNfeRequestJson, ItemDevolucaoJson, TributacaoItensJson } from "#schema/nfe/service_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { onlyCpfCnpj } from "../../../../src/core/format/text.ts";
import { fromCents, lineTotal, proportion, round, sum, toCents, type Cents } from "../../../../src/core/money/money.ts";
import { keysNamed } from "../../../../src/modules/nfe/shared/accessKey.ts";
import {
  isChargedApart,
  isLent,
  isOnlySentBack,
  itemSemEstoque,
  wasConsigned,
} from "../../../../src/modules/nfe/shared/codes.ts";
import { leftToReturn } from "../../../../src/modules/nfe/shared/leftToReturn.ts";
import { isTakenAlong } from "../../../../src/modules/nfe/shared/redoneItems.ts";
import { recipientFrom } from "../../../../src/modules/nfe/shared/recipient.ts";
import { piecesIn } from "../../../../src/modules/nfe/shared/unitCost.ts";
import { isFuelCode, withheld } from "../../../../src/modules/tax/shared/itemTaxes.ts";
import type { Context } from "../../../core/context.ts";
import { eachOnce } from "../../../core/pick.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";
import { replacementsOf, returnNotesOf } from "../../stock/shared/whereabouts.ts";
import { statedAmounts } from "../document.ts";
import { soldWithoutNote } from "./consignedSales.ts";
import { issuerOf } from "./issuer.ts";
import { changeNote, computed, isIncoming, keepNote, labelOf, makeNote, mayChange, notes, wayOut } from "./notes.ts";
import { ordersOf } from "./noteSales.ts";
import { returnCfop } from "./returnCfop.ts";

const isReturnable = (note: NfeJson) => note.situacao === (isIncoming(note) ? "ACEITA" : "AUTORIZADA");

/** Notes that cover the same goods: a consumer note and the full one that replaces it. Returns count for both. */
function sameGoods(context: Context, note: NfeJson): NfeJson[] {
  const keys = note.reimpressao ? keysNamed(note) : [];
  const sources = keys.length ? notes(context).list({ match: { tipo: "nfce", chave: keys } }) : [];
  const full = replacementsOf(context, note.tipo === "nfce" ? [note] : sources);
  return eachOnce([note, ...sources, ...full]);
}

/** The sales whose goods the note covers, directly or by replacing their consumer notes. */
export const salesBorne = (context: Context, note: NfeJson): string[] => [
  ...new Set(sameGoods(context, note).flatMap(ordersOf)),
];

/** Returns of a note, including pending ones, so that two users cannot return the same piece. */
const returnsOf = (context: Context, note: NfeJson): NfeJson[] =>
  note.chave ? returnNotesOf(context, sameGoods(context, note)) : [];

/** Conversion between the unit of the return and that of the item: 12 pieces, or 1 box. */
const unitsEach = (item: NfeProdutoJson, back?: string): number =>
  back && back !== item.un && back === item.conversaoUn ? piecesIn(item) : 1;

/** Returned quantity of an item, in its own unit. */
const backOf = (source: NfeProdutoJson, items: readonly NfeProdutoJson[] = []): number =>
  items
    .filter(({ referenciaId }) => referenciaId === source.id)
    .reduce((sum, { un, quantidade }) => sum + Number(quantidade) / unitsEach(source, un), 0);

/** Items for the same goods: the item itself, and those in other notes that cover them. */
function twinsOf(source: NfeProdutoJson, items: readonly NfeProdutoJson[]): NfeProdutoJson[] {
  const first = items.find(({ id }) => id === source.referenciaId) ?? source;
  return items.filter(({ id, referenciaId }) => id === first.id || referenciaId === first.id);
}

/** Quantity of each item that can still be returned, in the unit of its note. */
export function leftOf(context: Context, note: NfeJson, returns = returnsOf(context, note)): Map<string, number> {
  const returned = returns.flatMap(({ produtos = [] }) => produtos);
  const items = sameGoods(context, note).flatMap(({ produtos = [] }) => produtos);
  return new Map(
    (note.produtos ?? []).map((source) => {
      const back = twinsOf(source, items).reduce(
        (sum, twin) => sum + (backOf(twin, returned) / (Number(twin.quantidade) || 1)) * Number(source.quantidade),
        0,
      );
      return [source.id!, round(Number(source.quantidade) - back, 4)];
    }),
  );
}

/** What of a note can still go back to its owner: what he has billed since is not on consignment any more. The earliest is billed first. */
export function leftToOwner(context: Context, note: NfeJson): Map<string, number> {
  const left = leftOf(context, note);
  if (!note.produtos?.some(isLent)) return left;
  const { tipo, situacao, pessoa } = note;
  const theirs = notes(context)
    .list({ match: { tipo, situacao, "pessoa.cpfCnpj": pessoa?.cpfCnpj } })
    .toSorted((one, other) => one.dataHoraEmissao!.localeCompare(other.dataHoraEmissao!));
  const billed = new Map<string | undefined, number>();
  for (const item of theirs.flatMap(({ produtos = [] }) => produtos).filter(wasConsigned))
    billed.set(productOf(item), (billed.get(productOf(item)) ?? 0) + Number(item.quantidade));
  const sold = tipo === "nfe" && pessoa?.id ? soldWithoutNote(context, pessoa.id) : new Map<string, number>();
  for (const [id, quantity] of sold) billed.set(id, (billed.get(id) ?? 0) + quantity);
  for (const one of theirs) {
    const lent = one.produtos?.filter((item) => isLent(item) && billed.get(productOf(item))) ?? [];
    const there = one.id === note.id || !lent.length ? left : leftOf(context, one);
    for (const item of lent) {
      const sold = Math.min(there.get(item.id!)!, billed.get(productOf(item))!);
      there.set(item.id!, round(there.get(item.id!)! - sold, 4));
      billed.set(productOf(item), billed.get(productOf(item))! - sold);
    }
  }
  return left;
}

/** Refuses a step for a note with returns: the goods would be returned twice. */
export function demandNoReturn(context: Context, note: NfeJson): void {
  const [back] = returnNotesOf(context, [note]);
  if (back) throw invalid(`A ${labelOf(note)} tem uma devolução (${labelOf(back)}, ${back.situacao}). ${wayOut(back)}`);
}

const unreturnable = (note: NfeJson): string => `A ${labelOf(note)} está ${note.situacao} e não pode ser devolvida.`;
const tooMuch = ({ produtoNomeNfe, un }: NfeProdutoJson, most: number, unit = un): string =>
  `De "${produtoNomeNfe}" restam ${most.toLocaleString("pt-BR")} ${unit} para devolver.`;

const productOf = ({ variationProductId, produtoId, codigo }: NfeProdutoJson) =>
  variationProductId || produtoId || codigo;

/** The notes to which a return refers, if they exist here. */
export function returnedBy(context: Context, note: NfeJson): NfeJson[] {
  const keys = note.finalidadeEmissao === "dev" ? keysNamed(note) : [];
  return keys.length ? notes(context).list({ match: { chave: keys } }) : [];
}

/** Links typed items of a return to those of its notes, by product and remaining quantity. */
export function withOrigins(context: Context, note: NfeJson): NfeProdutoJson[] {
  const { produtos = [] } = note;
  const sources = note.estoquePeloPedido ? [] : returnedBy(context, note);
  const items = sources.flatMap(({ produtos: all = [] }) => all);
  const known = new Set(items.map(({ id }) => id));
  if (produtos.every(({ referenciaId }) => known.has(referenciaId))) return produtos;
  const left = new Map(sources.flatMap((source) => [...leftOf(context, source, sentReturns(context, source, note))]));
  const take = (source: NfeProdutoJson, item: NfeProdutoJson) =>
    left.set(source.id!, left.get(source.id!)! - backOf(source, [{ ...item, referenciaId: source.id }]));
  for (const item of produtos) {
    const source = items.find(({ id }) => id === item.referenciaId);
    if (source) take(source, item);
  }
  return produtos.map((item) => {
    if (known.has(item.referenciaId)) return item;
    const same = items.filter((source) => productOf(source) && productOf(source) === productOf(item));
    const enough = (source: NfeProdutoJson) =>
      round(left.get(source.id!)! - backOf(source, [{ ...item, referenciaId: source.id }]), 3) >= 0;
    const source = same.find(enough) ?? same[0];
    if (!source) return item;
    take(source, item);
    const own = sources.find(({ produtos: all = [] }) => all.includes(source))!;
    return { ...item, referenciaId: source.id, referenciaNItem: own.produtos!.indexOf(source) + 1 };
  });
}

/** Returns of a note that the authority has, or may have. */
const sentReturns = (context: Context, source: NfeJson, note: NfeJson): NfeJson[] =>
  returnsOf(context, source).filter((other) => other.id !== note.id && !mayChange(other));

const checks: ((context: Context, note: NfeJson) => void)[] = [];
/** Registers a check that can refuse a return made from a note alone, such as if its goods are returned in another way. */
export const beforeReturning = (check: (typeof checks)[number]): void => void checks.push(check);

/** Why the goods of these notes cannot be returned by a note alone, and items that belong to none of them. */
function strayFaults(context: Context, { referencias = [], produtos = [] }: NfeJson, sources: NfeJson[]): string[] {
  const refused = sources.flatMap((source) => {
    try {
      for (const check of checks) check(context, source);
      return [];
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      return [error.message];
    }
  });
  const isWhole = sources.length > 0 && referencias.every(({ chave }) => sources.some((one) => one.chave === chave));
  const known = new Set(sources.flatMap(({ produtos: all = [] }) => all.map(({ id }) => id)));
  const stray = isWhole ? produtos.filter(({ referenciaId }) => !known.has(referenciaId)) : [];
  return [
    ...refused,
    ...stray.map(
      ({ produtoNomeNfe, produtoNome }) =>
        `"${produtoNomeNfe || produtoNome}" não está nas notas que esta devolução cita. Retire o item, ou devolva-o pela nota dele.`,
    ),
  ];
}

/** Why a return cannot be sent: it may be a copy, or exceed what is left by now. */
export function returnFaults(context: Context, note: NfeJson): string[] {
  const { produtos = [] } = note;
  const sources = returnedBy(context, note);
  // A note for a return of a sale follows that return, so it is not checked here.
  const stray = note.estoquePeloPedido ? [] : strayFaults(context, note, sources);
  if (stray.length) return stray;
  return sources.flatMap((source) => {
    const items = (source.produtos ?? []).filter((item) => backOf(item, produtos));
    if (items.length && !isReturnable(source)) return [unreturnable(source)];
    const left = leftOf(context, source, sentReturns(context, source, note));
    return items
      .filter((item) => round(left.get(item.id!)! - backOf(item, produtos), 3) < 0)
      .map((item) => tooMuch(item, left.get(item.id!)!));
  });
}

/** Whether the goods came in with the note, so that a return sends them out. */
const cameIn = (note: NfeJson): boolean => isIncoming(note) || note.tipoOperacao === "e";

/** The taxes of the original, for the returned part. */
function inProportion<T>(value: T, part: number): T {
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, inner]) => [
      name,
      typeof inner === "number" && /valor|tributo|quantidade/i.test(name)
        ? round(inner * part, 2)
        : inProportion(inner, part),
    ]),
  ) as T;
}

/** Tax situations with ICMS charged only for later sellers, and none by the issuer himself. */
const onlySubstituted = new Set(["30", "201", "202", "203"]);

/**
 * Converts the tax situation to the company's current regime. Withheld ICMS, that charged for others, and that of fuels stays; all else becomes
 * "others", which allows the same taxes.
 */
export function situationBack(cst = "", isSimples: boolean): string {
  const isOfSimples = cst.length === 3;
  if (!cst || isOfSimples === isSimples || isFuelCode(cst)) return cst;
  const [simples, normal] = withheld.has(cst)
    ? ["500", "60"]
    : onlySubstituted.has(cst)
      ? ["203", "30"]
      : ["900", "90"];
  return isSimples ? simples : normal;
}

/** Rates of the ICMS that the supplier charged for later sellers, calculated if the note has only amounts. */
function substitutionOf({ impostos = {}, ...source }: NfeProdutoJson): ImpostoIcmsJson {
  const { icms = {}, ipi } = impostos;
  const base = Number(icms.stBaseValor ?? 0);
  if (!base) return {};
  const value = sum([
    source.total,
    -Number(source.descontoRateado ?? 0),
    source.valorFrete,
    source.valorSeguro,
    source.valorOutrasDespesas,
  ]);
  const margin = round((base / sum([value, ipi?.valor]) - 1) * 100, 4);
  // Subtract the seller's own part, even if he does not charge it.
  const own = (base * Number(icms.stAliquota ?? 0)) / 100 - Number(icms.stValor ?? 0);
  return {
    ...(!Number(icms.stMva) && { stMva: Math.max(0, margin), stReducaoBase: Math.max(0, -margin) }),
    ...(onlySubstituted.has(icms.cst ?? "") &&
      !Number(icms.aliquota) && { aliquota: Math.max(0, round((own / value) * 100, 4)) }),
  };
}

/** The returned batches; if only some of several are returned, the user must choose. `factor` leads to the unit of the return. */
function lotsBack({ rastro = [] }: NfeProdutoJson, part: number, factor: number, quantidade: number): ItemRastroJson[] {
  if (rastro.length === 1) return [{ ...rastro[0], quantidade }];
  return part === 1 ? rastro.map((lot) => ({ ...lot, quantidade: round(Number(lot.quantidade) * factor, 4) })) : [];
}

/** Supplier's items have both quantities, but no factor: calculate it. */
const taxableUnitOf = (note: NfeJson, source: NfeProdutoJson): NfeProdutoJson =>
  isIncoming(note)
    ? {
        unTrib: source.unTribNfe,
        fatorConversaoUnidadeTrib: round(Number(source.quantidadeTribNfe ?? 0) / Number(source.quantidade), 6),
      }
    : { unTrib: source.unTrib, fatorConversaoUnidadeTrib: source.fatorConversaoUnidadeTrib };

const paidFor = ({ total, descontoRateado }: NfeProdutoJson): Cents => toCents(total) - toCents(descontoRateado);
const substitutedOn = ({ impostos }: NfeProdutoJson): Cents => toCents(impostos?.icms?.stValor);
/** What the note adds to the item's price. */
export const addedTo = (item: NfeProdutoJson): Cents => substitutedOn(item) + toCents(item.impostos?.ipi?.valor);

/** Freight, insurance and other expenses of the original, for one returned piece: they stay charged, but its taxes were for them too. */
function taxedBeside(source: NfeProdutoJson, part: number, quantity: number, value: Cents): number {
  const extras = sum([source.valorFrete, source.valorSeguro, source.valorOutrasDespesas]);
  // A surcharge on the item itself comes back with its price.
  const included = Math.max(0, value - Math.round(paidFor(source) * part));
  return round(Math.max(0, extras * part - fromCents(included)) / quantity, 10);
}

/** What comes back for an item; missing amounts are its part of the original's. */
export interface Back {
  value?: Cents;
  /** ICMS-ST and IPI together. */
  taxes?: Cents;
}

function itemBack(
  note: NfeJson,
  source: NfeProdutoJson,
  wanted: ItemDevolucaoJson,
  taxation: TributacaoItensJson,
  isSimples: boolean,
  { value, taxes, substituted }: Back & { substituted?: Cents },
): NfeProdutoJson {
  const factor = unitsEach(source, wanted.un);
  const quantity = Number(wanted.quantidadeDevolver);
  const stated = statedAmounts(source);
  const part = quantity / (Number(stated.quantidade) * factor);
  const impostos = inProportion(source.impostos ?? {}, part);
  const partOf = (cents: Cents) => proportion(cents, quantity, Number(stated.quantidade) * factor);
  const added = taxes ?? partOf(addedTo(source));
  const isWithIpi = toCents(source.impostos?.ipi?.valor) > 0;
  const st = isWithIpi ? (substituted ?? partOf(substitutedOn(source))) : added;
  const [stDevolvido, devolvido] = [st, added - st].map(fromCents);
  const icms = { ...impostos.icms, ...substitutionOf(source), ...(stDevolvido && { stDevolvido }) };
  const price = value === undefined ? source.valorUnitario : stated.valorUnitario;
  const usual = factor === 1 ? price : round(Number(price ?? 0) / factor, 10);
  const isDearer = value !== undefined && value > lineTotal(usual, quantity);
  const valorUnitario = isDearer ? round(fromCents(value) / quantity, 10) : usual;
  return {
    id: newId(),
    produtoId: source.produtoId,
    produtoNome: source.produtoNome,
    variationProductId: source.variationProductId,
    produtoNomeNfe: source.produtoNomeNfe,
    codigo: source.codigo,
    codigoEan: source.codigoEan,
    ncm: source.ncm,
    codigoCest: source.codigoCest,
    tributacaoId: source.tributacaoId,
    quantidade: quantity,
    un: wanted.un || source.un,
    valorUnitario,
    // A complete return has the same units, so copy their description.
    ...(part === 1 && { obs: source.obs }),
    ...(factor === 1 && taxableUnitOf(note, source)),
    // Boxes are returned as boxes, but leave stock as pieces.
    ...(factor === 1 && { conversaoUn: source.conversaoUn, conversaoFator: source.conversaoFator }),
    descontoValor:
      value === undefined
        ? round(Number(source.descontoRateado ?? 0) * part)
        : fromCents(Math.max(0, lineTotal(valorUnitario, quantity) - value)),
    adicionalTributado: taxedBeside(source, part, quantity, value ?? 0),
    cfop: taxation.cfop || returnCfop(source.cfop, cameIn(note)),
    rastro: lotsBack(source, part, factor, quantity),
    // Goods that never left stock are not returned to it, and those that never entered do not leave it.
    skipStockDecrease: wasConsigned(source)
      ? false
      : isIncoming(note)
        ? Boolean(itemSemEstoque(source, note.naturezaOperacao))
        : (source.skipStockDecrease || isChargedApart(source)) && !ordersOf(note).length,
    cprodAnvisa: source.cprodAnvisa,
    motivoIsencaoAnvisa: source.motivoIsencaoAnvisa,
    vpmc: source.vpmc,
    referenciaId: source.id,
    referenciaNItem: (note.produtos ?? []).indexOf(source) + 1,
    impostos: {
      ...impostos,
      manual: true,
      // Also what was sold without IPI goes back without it.
      ipi: { ...impostos.ipi, ...(devolvido && { devolvido }) },
      // Keep the rates of IBS and CBS from the sale, or their absence, even if other rates apply today.
      ibsCbs: impostos.ibsCbs?.cbs ? { ...impostos.ibsCbs, aliquotasManuais: true } : (impostos.ibsCbs ?? {}),
      icms: {
        ...icms,
        cst: taxation.icmsCst || situationBack(icms.cst, isSimples),
        aliquota: taxation.icmsAliquota ?? icms.aliquota,
      },
    },
  };
}

function sourcesOf(context: Context, ids: readonly string[]): NfeJson[] {
  const sources = ids.map((id) => notes(context).get(id));
  if (!sources.length) throw invalid("Escolha as notas a devolver.");
  for (const note of sources) {
    if (!isReturnable(note)) throw invalid(unreturnable(note));
    if (!note.produtos?.length) throw invalid("Para gerar devolução a NF-e original precisa ter itens");
  }
  for (const note of sources) {
    const twin = sameGoods(context, note).find(({ id }) => id !== note.id && sources.some((other) => other.id === id));
    if (twin)
      throw invalid(`A ${labelOf(note)} e a ${labelOf(twin)} são das mesmas mercadorias. Devolva por uma delas.`);
  }
  if (new Set(sources.map(cameIn)).size > 1)
    throw invalid("Devolução de compra e devolução de venda não cabem na mesma nota. Devolva uma de cada vez.");
  const people = new Set(sources.map(({ pessoa }) => onlyCpfCnpj(pessoa?.cpfCnpj)));
  if (people.size > 1) throw invalid("As notas escolhidas são de pessoas diferentes. Devolva uma pessoa de cada vez.");
  return sources;
}

const recipientOf = (context: Context, { pessoa = {} }: NfeJson, id = ""): NfeJson["pessoa"] =>
  !id || id === pessoa.id ? pessoa : recipientFrom(context.records(PersonSchema).get(id));

/** Creates a return of chosen notes for a user. */
export function returnByNotes(context: Context, request: GerarDevolucaoNfeRequestJson): NfeJson {
  for (const note of sourcesOf(context, request.ids ?? [])) for (const check of checks) check(context, note);
  return makeReturn(context, request);
}

/** Creates a return. `known` has what comes back for an item, where somebody has worked that out. */
export function makeReturn(
  context: Context,
  request: GerarDevolucaoNfeRequestJson,
  known?: ReadonlyMap<string, Back>,
): NfeJson {
  const { ids = [], itensADevolver = [], force = false, destinatarioId, devolucaoId, tributacaoItens = {} } = request;
  return context.transaction(() => {
    const sources = sourcesOf(context, ids);
    const isSimples = issuerOf(context).regime !== "NORMAL";
    const open = sources.flatMap((note) => returnsOf(context, note)).find(({ id }) => id !== devolucaoId);
    if (open && !force)
      throw new Refusal(
        400,
        "DEVOLUCAO_EXISTENTE",
        `Esta nota já tem uma devolução (${labelOf(open)}, ${open.situacao}). Confirme para devolver mais itens.`,
      );
    const items = sources.flatMap((note) => {
      const returns = returnsOf(context, note);
      const left = leftOf(context, note, returns);
      // What was billed of goods on consignment is nobody else's any more: it goes back with the note that has billed it.
      const lent = leftToOwner(context, note);
      const returned = returns.flatMap(({ produtos = [] }) => produtos);
      const items = sameGoods(context, note).flatMap(({ produtos = [] }) => produtos);
      return (note.produtos ?? []).flatMap((source) => {
        const wanted = itensADevolver.find(({ id }) => id === source.id);
        if (!wanted || !(Number(wanted.quantidadeDevolver) > 0)) return [];
        const most = left.get(source.id!)! * unitsEach(source, wanted.un);
        const own = Math.min(most, lent.get(source.id!)! * unitsEach(source, wanted.un));
        if (Number(wanted.quantidadeDevolver) > round(own, 4))
          throw invalid(tooMuch(source, own, wanted.un || source.un), "itensADevolver");
        const isLast = round(most - Number(wanted.quantidadeDevolver), 3) <= 0;
        const twins = new Set(twinsOf(source, items).map(({ id }) => id));
        const before = returned.filter(({ referenciaId }) => twins.has(referenciaId));
        const restOf = (amountOf: (item: NfeProdutoJson) => Cents) =>
          isLast ? before.reduce((cents, item) => cents - amountOf(item), amountOf(source)) : undefined;
        const { value = restOf(paidFor), taxes = restOf(addedTo) } = known?.get(source.id!) ?? {};
        const back = { value, taxes, substituted: restOf(substitutedOn) };
        return itemBack(note, source, wanted, tributacaoItens, isSimples, back);
      });
    });
    if (!items.length) throw invalid("Informe a quantidade a devolver de pelo menos um item.", "itensADevolver");
    const referencias = sources.map(({ chave }) => ({ id: newId(), chave, createdAt: new Date().toISOString() }));
    const isLeaving = cameIn(sources[0]);
    const tipoOperacao = isLeaving ? "s" : "e";
    const recipient = recipientOf(context, sources[0], destinatarioId);
    if (devolucaoId) {
      return changeNote(context, devolucaoId, "nfe", (note) => {
        if (note.finalidadeEmissao !== "dev")
          throw invalid("A nota escolhida não é uma devolução em digitação.", "devolucaoId");
        if (note.estoquePeloPedido)
          throw invalid("A nota escolhida é da devolução de uma venda. Escolha uma nova devolução.", "devolucaoId");
        if (onlyCpfCnpj(note.pessoa?.cpfCnpj) !== onlyCpfCnpj(recipient?.cpfCnpj))
          throw invalid(`A devolução escolhida é de ${note.pessoa?.nome}, e não de ${recipient?.nome}.`, "devolucaoId");
        if ((note.tipoOperacao || "s") !== tipoOperacao)
          throw invalid(
            "Devolução de compra e devolução de venda não cabem na mesma nota. Escolha uma nova devolução.",
            "devolucaoId",
          );
        const known = new Set(note.referencias?.map(({ chave }) => chave));
        return {
          ...note,
          produtos: [...(note.produtos ?? []), ...items],
          referencias: [...(note.referencias ?? []), ...referencias.filter(({ chave }) => !known.has(chave))],
        };
      });
    }
    const made = makeNote(context, "nfe", {
      finalidadeEmissao: "dev",
      tipoOperacao,
      naturezaOperacao: isOnlySentBack({ produtos: items })
        ? "RETORNO DE MERCADORIA"
        : items.every(({ cfop = "" }) => cfop.endsWith("918"))
          ? "DEVOLUÇÃO DE CONSIGNAÇÃO"
          : isLeaving
            ? "DEVOLUÇÃO DE COMPRA"
            : "DEVOLUÇÃO DE VENDA",
      // Returned goods will be sold again by the supplier, so mark him as a reseller.
      pessoa: { ...recipient, ...(isLeaving && { revenda: true }) },
      // What was taken along comes back to the counter: no other state has a part in it.
      ...(!isLeaving && isTakenAlong(sources[0]) && { presenca: "1" }),
      produtos: items,
      referencias,
    });
    return made.idDevolucao ? made : keepNote(context, { ...computed(context, made), idDevolucao: sources[0].id });
  });
}

/** Returns everything that is left of a note. A retry after a lost answer gets the same return. */
export function returnAll(context: Context, note: NfeJson): NfeJson {
  const left = leftOf(context, note);
  const [made] = returnsOf(context, note);
  if (made && [...left.values()].every((quantity) => quantity <= 0)) return made;
  const itensADevolver = (note.produtos ?? []).map((item) => {
    const { un, quantidade } = leftToReturn(item, left.get(item.id!)!);
    return { id: item.id, un, quantidadeDevolver: quantidade };
  });
  return returnByNotes(context, { ids: [note.id!], itensADevolver, force: true });
}
