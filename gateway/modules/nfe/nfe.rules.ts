/** Lists, headers and rows of the three kinds of notes: shared rules for the paths of each kind. */
import type { DescMessage } from "@bufbuild/protobuf";
import type { FilterConditionJson, FilterJson } from "#schema/metadata/filter_pb.js";
import type { FieldMaskJson } from "#schema/metadata/metadata_pb.js";
import { type NfeProdutoJson, NfeProdutoSchema } from "#schema/nfe/item_pb.js";
import {
  NfeDuplicataSchema,
  NfePagamentoSchema,
  NfeSchema,
  NfeVolumeSchema,
  type NfeJson,
  type NfePagamentoJson,
} from "#schema/nfe/nfe_pb.js";
import {
  NfceService,
  NfeEntradaService,
  NfeService,
  type ListNfeRequestJson,
  type TributacaoItensJson,
} from "#schema/nfe/service_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { isValidAccessKey } from "../../../src/core/brazil/accessKey.ts";
import { toCents } from "../../../src/core/money/money.ts";
import { cleanKey } from "../../../src/modules/nfe/shared/accessKey.ts";
import { isOwnNote, noteKinds, type TipoDocumento } from "../../../src/modules/nfe/shared/noteKinds.ts";
import { destinationOf, redoesItems } from "../../../src/modules/nfe/shared/redoneItems.ts";
import { stockFactor } from "../../../src/modules/nfe/shared/stockUnits.ts";
import { withFreshCosts } from "../../../src/modules/nfe/shared/unitCost.ts";
import { withFuelProfile } from "../../../src/modules/tax/shared/itemTaxes.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../core/context.ts";
import { pick } from "../../core/pick.ts";
import { invalid, notFound } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { boundMoment } from "../../core/zone.ts";
import { orders } from "../orders/shared/orders.ts";
import { eventProof } from "./eventXml.ts";
import { typedMembers } from "./typedMembers.ts";
import { withRatesOf } from "./otherState.ts";
import { linkMissing, withPresentPrices } from "./shared/incoming.ts";
import { completed, inOtherUnit, priced, pricedAnew } from "./items.ts";
import { tellFewer } from "./fewerGoods.ts";
import { issuerOf } from "./shared/issuer.ts";
import { REPLACEMENT_CFOP } from "./shared/replacement.ts";
import { changeNote, demandOpen, isIncoming, labelOf, makeNote, noteOf, notes, withMethod } from "./shared/notes.ts";
import { tellFollowers, tellOrders } from "./shared/orders.ts";
import { ordersOf } from "./shared/noteSales.ts";
import { followMailed } from "./shared/sending.ts";
import { manualFlags } from "./totals.ts";
import { readXmlFile } from "./shared/xmlFiles.ts";

/** Members that users set when accepting a supplier's note; all others are the issuer's. */
const typedIncoming = [
  "naturezaOperacao",
  "obs",
  "entradaAplicaCalculoVendaCusto",
  "entradaCadastraProdutoNaoVinculado",
] as const satisfies (keyof NfeJson)[];

/** Members of items that the supplier has signed, and which cannot be changed. */
const ofIssuer = [
  "codigo",
  "codigoEan",
  "produtoNomeNfe",
  "un",
  "quantidade",
  "valorUnitario",
  "total",
  "subtotal",
  "descontoValor",
  "descontoPercentual",
  "descontoRateado",
  "valorFrete",
  "valorSeguro",
  "valorOutrasDespesas",
  "ncm",
  "codigoCest",
  "codigoEanTrib",
  "unTribNfe",
  "quantidadeTribNfe",
  "impostos",
] as const satisfies (keyof NfeProdutoJson)[];

/** Other programs link a product without a word on units: five kilos are 5000 of a product that is kept in grams. */
function inStockUnit(context: Context, item: NfeProdutoJson, before: NfeProdutoJson): NfeProdutoJson {
  // Leaves the item alone if it has no product, keeps the former one, or already states a unit or
  // a factor. Thus a conversion typed by a user is not overwritten, and saving an item again does
  // not convert it anew.
  if (!item.produtoId || item.produtoId === before.produtoId || item.conversaoUn || item.conversaoFator) return item;
  // A product that is not found, or has no unit, gives no conversion: the link is still kept,
  // without a factor.
  const { un, precoCusto } = context.records(ProdutoSchema).find(item.produtoId) ?? {};
  return un ? { ...item, conversaoUn: un, conversaoFator: stockFactor(item, un, precoCusto) } : item;
}

/**
 * Lays the supplier's stored values over the sent ones, so a change to them is dropped without an
 * error: if 5 is stored and 8 is sent as quantidade, 5 remains. A member that the stored item
 * lacks becomes undefined, which removes a sent value as well. Costs are worked out last, from the
 * item as it will be stored.
 */
const incomingItem = (sent: NfeProdutoJson, before: NfeProdutoJson): NfeProdutoJson =>
  withFreshCosts({ ...sent, ...Object.fromEntries(ofIssuer.map((name) => [name, before[name]])) }, before);

/**
 * The outer key is the direction the note shall have, the inner one the first digit of a CFOP of
 * the opposite direction. For "e", 5102 becomes 1102, and 6102 becomes 2102.
 */
const directions: Record<string, Record<string, string>> = {
  e: { "5": "1", "6": "2", "7": "3" },
  s: { "1": "5", "2": "6", "3": "7" },
};

/** Adapts an item to the note's direction. */
const turned = (item: NfeProdutoJson, direction = "s"): NfeProdutoJson => {
  // No digit is found for an item without CFOP, or for one that already fits: under "s", 5102 has
  // no entry and stays. Turning an item twice therefore does no harm.
  const first = directions[direction]?.[item.cfop?.[0] ?? ""];
  return first ? { ...item, cfop: first + item.cfop!.slice(1) } : item;
};

/** Spreads a newly typed surcharge over all items, replacing their own parts. */
function respread(item: NfeProdutoJson, before: NfeJson, next: NfeJson): NfeProdutoJson {
  // Compares the note's totals before and after, in cents, and clears the manual flag only for the
  // parts that differ. A new valorFrete releases the freight typed on each item, but leaves
  // insurance typed by hand as it is. The items' amounts are not touched here.
  const changed = (["valorFrete", "valorSeguro", "valorOutrasDespesas"] as const).filter(
    (part) => toCents(before[part]) !== toCents(next[part]),
  );
  return changed.length ? { ...item, ...Object.fromEntries(changed.map((part) => [manualFlags[part], false])) } : item;
}

/**
 * Builds the note that results from an edit of its header. An incoming note takes the few members
 * of typedIncoming and returns at once, with its items as they were. An own note takes
 * typedMembers, and its items are then either rebuilt, if redoesItems finds that the change calls
 * for it, or turned and given the rates of the new destination. Items come from the stored note in
 * both cases, so those sent with a header are ignored.
 */
function withHeader(context: Context, before: NfeJson, sent: NfeJson): NfeJson {
  if (isIncoming(before)) return { ...before, ...pick(sent, typedIncoming) };
  const next = { ...before, ...pick(sent, typedMembers) };
  // Filled in before redoesItems and turned read the note below, so that both work with a definite
  // purpose and direction.
  next.finalidadeEmissao ||= "nor";
  next.tipoOperacao ||= "s";
  // A note with a number keeps its series.
  if (before.numero) next.serie = before.serie;
  const { uf } = issuerOf(context);
  const isRedone = redoesItems(next, before, uf);
  // A note without a destination counts as one within the issuer's state. If a recipient from that
  // same state is then filled in, both states are equal, and withRatesOf sees no move.
  const stateOf = (note: NfeJson) => destinationOf(note) || uf;
  return {
    ...next,
    produtos: (before.produtos ?? []).map((item) =>
      respread(
        isRedone
          ? redone(item, next)
          : withRatesOf(turned(item, next.tipoOperacao), uf, stateOf(before), stateOf(next)),
        before,
        next,
      ),
    ),
  };
}

/** Recalculates CFOP and taxes by the product's profile. */
const redone = (item: NfeProdutoJson, note: NfeJson): NfeProdutoJson => ({
  ...item,
  cfop: note.reimpressao ? REPLACEMENT_CFOP : "",
  impostos: {
    icms: { origem: item.impostos?.icms?.origem },
    ...(item.impostos?.is?.cstIs && { is: item.impostos.is }),
  },
});

/**
 * A missing bound passes through as it is, and conditionsOf then adds no condition for it.
 */
const localBound = (time?: string) => time && boundMoment(time);

/** Notes made from the given orders or notes: returns, replacements of consumer notes, losses. */
function madeFrom(context: Context, origins: string[]): string[] {
  // Origins come in two kinds: those that start with "nfe:" are notes, the others orders. flatMap
  // filters and cuts in one step, as an empty array adds nothing: "nfe:a1" gives "a1", and an
  // order gives no entry.
  const ids = origins.flatMap((origin) => (origin.startsWith("nfe:") ? origin.slice(4) : []));
  // A note that is not found, or has no access key yet, adds no key here. It can still be matched
  // by its id.
  const keys = ids.flatMap((id) => notes(context).find(id)?.chave || []);
  // Without the test of length, an empty list would be joined to a pair of quotes and search for a
  // blank value.
  const of = (fieldName: string, values: string[]) =>
    values.length
      ? notes(context).list({ conditions: [{ fieldName, operator: "IN", value: `'${values.join("','")}'` }] })
      : [];
  // Notes point to their origin in three ways: by order in origens, by note id in idDevolucao, and
  // by access key in referencias. All three are asked, as one alone would miss some.
  const found = [
    ...of(
      "origens",
      origins.filter((origin) => !origin.startsWith("nfe:")),
    ),
    ...of("idDevolucao", ids),
    ...of("referencias[*].chave", keys),
  ];
  // The Set is needed because one note can be found in several ways, such as by idDevolucao and by
  // key. The given notes are left out, even where they refer to each other.
  return [...new Set(found.map(({ id }) => id!))].filter((id) => !ids.includes(id));
}

/**
 * Turns the members of a request into conditions that are added to those of its filter. A member
 * that is not set adds none, so an empty request narrows nothing.
 */
function conditionsOf(context: Context, request: ListNfeRequestJson): FilterConditionJson[] {
  const conditions: FilterConditionJson[] = [];
  const add = (
    fieldName: string,
    operator: FilterConditionJson["operator"],
    value?: string | number | string[],
    not = false,
  ) => {
    // An empty list, a blank text, undefined and 0 all count as not set. Lists are then written as
    // quoted values for IN: ["5102", "6102"] becomes '5102','6102'.
    const isSet = Array.isArray(value) ? value.length : value;
    if (isSet)
      conditions.push({
        fieldName,
        operator,
        value: Array.isArray(value) ? `'${value.join("','")}'` : String(value),
        not,
      });
  };
  add("chave", "IN", request.chaves?.map(cleanKey));
  add("situacao", "IN", request.situacoes);
  // The "-" keeps the list from being empty. If nothing was made from the given origins, add would
  // otherwise leave out the condition, and the request would return all notes instead of none.
  if (request.inNfeOrigens?.length) add("id", "IN", [...madeFrom(context, request.inNfeOrigens), "-"]);
  add("formaEmissao", "EQUALS", request.formaEmissao);
  add("dataHoraEmissao", "GTE", localBound(request.dataHoraEmissaoGte));
  add("dataHoraEmissao", "LTE", localBound(request.dataHoraEmissaoLte));
  add("entradaDataHoraAceiteRejeicao", "GTE", localBound(request.entradaDataHoraAceiteRejeicaoGte));
  add("entradaDataHoraAceiteRejeicao", "LTE", localBound(request.entradaDataHoraAceiteRejeicaoLte));
  add("tipoOperacao", "EQUALS", request.tipoOperacao);
  // The last argument negates the condition: it asks for notes whose reimpressao is not true.
  if (request.ignorarNotaReimpressao) add("reimpressao", "EQUALS", "true", true);
  add("pessoa.id", "EQUALS", request.pessoaId);
  add("produtos[*].produtoId", "EQUALS", request.produtoId);
  // Both bounds are inclusive and independent: a least total of 100 without a highest one adds a
  // single condition.
  for (const [name, least, most] of [
    ["total", request.totalNotaGte, request.totalNotaLte],
    ["valorIcms", request.totalIcmsGte, request.totalIcmsLte],
    ["valorIpi", request.totalIpiGte, request.totalIpiLte],
    ["valorPis", request.totalPisGte, request.totalPisLte],
    ["valorCofins", request.totalCofinsGte, request.totalCofinsLte],
  ] as const) {
    add(name, "GTE", least);
    add(name, "LTE", most);
  }
  add("produtos[*].cfop", "IN", request.cfops);
  add("produtos[*].impostos.icms.cst", "IN", request.cstsIcms);
  add("produtos[*].impostos.ipi.cst", "IN", request.cstsIpi);
  add("produtos[*].impostos.pis.cst", "IN", request.cstsPis);
  add("produtos[*].impostos.cofins.cst", "IN", request.cstsCofins);
  return conditions;
}

/**
 * A name that is not listed here becomes undefined in listNotes and fits no tipo, so a request
 * with only such names gets an empty list.
 */
const kinds: Record<string, TipoDocumento> = { TIPO_NFE: "nfe", TIPO_NFCE: "nfce", TIPO_NFE_ENTRADA: "nfeentrada" };

/** Finds notes by a list request, also for reports. */
export function listNotes(
  context: Context,
  tipo: TipoDocumento,
  request: ListNfeRequestJson,
): { list: NfeJson[]; next: string } {
  const wanted = (request.tipos ?? []).map((kind) => kinds[kind]);
  // A request for other kinds is answered with nothing rather than an error. One without tipos
  // means the kind that is being served.
  if (wanted.length && !wanted.includes(tipo)) return { list: [], next: "" };
  const filter: FilterJson = request.filter ?? {};
  const { limit = 0, page = 1, skip = 0 } = filter;
  const main = filter.main?.trim() ?? "";
  const key = cleanKey(main);
  // Search short numbers as such, not in access keys, most of which contain them. The exact number is the lowest match, and comes first.
  const isNumber = /^\d{1,9}$/.test(main);
  // The request's filter is spread first, so that main, ids and conditions below replace its own,
  // and orderBy does so for numbers. Number removes leading zeros: "000123" is sought as 123.
  const list = notes(context).list({
    ...filter,
    // A whole access key is found by the index.
    main: key.length === 44 || isNumber ? "" : main,
    match: { tipo, ...(key.length === 44 && { chave: key }) },
    ids: [...(filter.ids ?? []), ...(request.ids ?? [])],
    conditions: [
      ...(filter.conditions ?? []),
      ...conditionsOf(context, request),
      ...(isNumber ? [{ fieldName: "numero", operator: "CONTAINS" as const, value: String(Number(main)) }] : []),
    ],
    ...(isNumber && { orderBy: [{ fieldName: "numero" }, ...(filter.orderBy ?? [])] }),
  });
  // A full page is taken as a sign that more may follow, so if the notes end exactly there, one
  // empty page comes last. With limit 50, skip 0 and page 2, the token is "100". Page 0 counts as
  // 1, and without a limit there is no further page.
  return { list, next: limit && list.length === limit ? String(skip + limit * Math.max(page, 1)) : "" };
}

/**
 * Guards adding and deleting items. updateProduto does without it, because items of an incoming
 * note can still be linked to products, and incomingItem keeps the supplier's values there.
 */
function demandOwnItems(tipo: TipoDocumento): void {
  if (noteKinds[tipo].isIncoming) throw invalid("Os itens de uma nota de entrada são os que o fornecedor emitiu.");
}

/** Refuses new items in a sale's note: they would be billed, but never leave stock. */
function demandNoSale(context: Context, note: NfeJson): void {
  // Applies only to notes with estoquePeloPedido, whose goods leave stock by the order. Orders
  // that are not found drop out, so a note with none left accepts items. The first one found is
  // named in the message.
  const [order] = note.estoquePeloPedido ? ordersOf(note).flatMap((id) => orders(context).find(id) ?? []) : [];
  if (order)
    throw invalid(`Esta nota é de ${documentLabel(order)}. Inclua o produto na venda: a nota acompanha.`, "produto");
}

/**
 * Must throw rather than return -1: rows.with counts negative positions from the end, so replaced
 * would overwrite the last row.
 */
function positionOf<T extends { id?: string }>(rows: T[], id?: string): number {
  const position = rows.findIndex((row) => row.id === id);
  if (position < 0) throw notFound("Este item não está mais na nota. Outra pessoa pode tê-lo excluído.");
  return position;
}

/** Changes the lists of a note. A retry after a lost answer adds no second row, and a missing row counts as deleted. */
const removed = <T extends { id?: string }>(rows: T[] = [], id?: string): T[] => rows.filter((row) => row.id !== id);
/**
 * Takes out a row with the same id before it appends, so a row sent twice stands once, at the end,
 * with its latest values. For this the caller must send the id, as a row without one gets a new id
 * here.
 */
function added<T extends { id?: string }>(rows: T[] = [], row: T): T[] {
  const id = row.id || newId();
  return [...removed(rows, id), { ...row, id }];
}
/**
 * Unlike removed, this throws if the row is gone. with copies the list, so that of the stored note
 * is not altered, and id comes last, so that a row sent with another id cannot change its own.
 */
const replaced = <T extends { id?: string }>(rows: T[] = [], id: string | undefined, row: T): T[] =>
  rows.with(positionOf(rows, id), { ...row, id });

/** The row with what was typed in it: a colleague may have changed the rest. */
const typedRow = <Row extends { id?: string }>(
  desc: DescMessage,
  rows: Row[] = [],
  { id, row, mask }: { id?: string; row: Row; mask?: FieldMaskJson },
): Row => (mask?.paths?.length ? (changed(desc, rows[positionOf(rows, id)]!, row, mask) as Row) : row);

function paymentOf(context: Context, payment: NfePagamentoJson): NfePagamentoJson {
  // Negated, so that a missing value is refused together with 0 and negative ones: Number makes it
  // NaN, which a test for "<= 0" would let pass.
  if (!(Number(payment.valor) > 0)) throw invalid("Informe o valor do pagamento.", "pagamento.valor");
  // Take the payment type from the chosen method; the page may still send that of the former one.
  const known = withMethod(context, { ...payment, tipoPagamento: "" });
  // createdAt comes before the spread, so a payment that already has one keeps it when edited. The
  // sent type is used only if the method gives none.
  return { createdAt: new Date().toISOString(), ...known, tipoPagamento: known.tipoPagamento || payment.tipoPagamento };
}

function referenceKey(text = ""): string {
  // The cleaned key is also what gets stored, so addReferencia can compare keys as plain text,
  // however they were typed.
  const key = cleanKey(text);
  if (!isValidAccessKey(key))
    throw invalid("A chave de acesso não confere. Verifique os 44 caracteres.", "referencia.chave");
  return key;
}

/**
 * Lays the shared taxation over one item, keeping the item's own values where none was given. The
 * rate is tested with ??, so 0 is a value: { icmsAliquota: 0 } turns 18 into 0 and sets manual. {
 * cfop: "6102" } alone keeps the 18 and sets nothing.
 */
const withTaxation = (item: NfeProdutoJson, { cfop, icmsCst, icmsAliquota }: TributacaoItensJson): NfeProdutoJson => ({
  ...item,
  cfop: cfop || item.cfop,
  impostos: {
    ...item.impostos,
    // A typed CFOP alone leaves the taxes to the product's profile, as in the form of one item.
    ...((icmsCst || icmsAliquota !== undefined) && { manual: true }),
    icms: {
      ...item.impostos?.icms,
      cst: icmsCst || item.impostos?.icms?.cst,
      aliquota: icmsAliquota ?? item.impostos?.icms?.aliquota,
    },
  },
});

/** Updates values that depend on a changed tax, and marks typed ones as such, so that they are not recalculated. */
function withTypedTaxes(item: NfeProdutoJson, before: NfeProdutoJson = {}): NfeProdutoJson {
  const { impostos } = item;
  if (!impostos) return item;
  // Joins both amounts into one text, so that a single comparison notices a change to either: 1.50
  // and 2.00 give "150 200".
  const credit = ({ impostos }: NfeProdutoJson) => {
    const { valorIbs, valorCbs } = impostos?.ibsCbs?.estornoCredito ?? {};
    return `${toCents(valorIbs)} ${toCents(valorCbs)}`;
  };
  // A new item has no former one, so a credit that comes with it counts as typed. On an update, an
  // unchanged credit gets no mark, but one set earlier stays if it is still in the item.
  return {
    ...item,
    impostos: {
      ...impostos,
      ...(impostos.icms && { icms: withFuelProfile(impostos.icms, before.impostos?.icms) }),
      ...(credit(item) !== credit(before) && { ibsCbs: { ...impostos.ibsCbs, estornoManual: true } }),
    },
  };
}

/** Defines the rules of one kind of note, all of which are synchronous. */
function serve(
  tipo: TipoDocumento,
  { method }: typeof NfeService | typeof NfceService | typeof NfeEntradaService,
): void {
  // Edits of a stored note go through here, which ties them to the tipo served. The function
  // passed in returns a new note, and if it throws, there is no result to store.
  const change = (context: Context, id: string | undefined, next: (note: NfeJson) => NfeJson) =>
    changeNote(context, id, tipo, next);

  // followMailed runs before the notes are read, so whatever it updates is already in this answer.
  // The same holds for a single note below.
  rule(method.list, (request, context) => {
    followMailed(context);
    const { list, next } = listNotes(context, tipo, request);
    return { nfeList: list, nextPageToken: next };
  });
  rule(method.get, ({ id }, context) => {
    followMailed(context);
    const stored = noteOf(context, id, tipo);
    // linkMissing works on the stored note first, so that withPresentPrices sees the product links
    // it adds.
    const note = noteKinds[tipo].isIncoming ? withPresentPrices(context, linkMissing(context, stored)) : stored;
    return {
      nfe: {
        ...note,
        eventos: note.eventos?.map((event) => ({ ...event, xml: eventProof(context, note, event) })),
        xmlAutorizacao: readXmlFile(
          context.store,
          context.orgId,
          noteKinds[tipo].isIncoming ? "received" : "authorised",
          note.chave ?? "",
        ),
      },
    };
  });
  // Header members outside typedMembers are dropped. Items are priced with the sent note, as none
  // is stored yet, and only then checked for typed taxes.
  rule(method.create, ({ nfe = {} }, context) => {
    if (!isOwnNote(tipo)) throw invalid("Notas de entrada vêm da SEFAZ, do XML, da chave ou da foto.");
    return {
      nfe: makeNote(context, tipo, {
        ...pick(nfe, typedMembers),
        produtos: nfe.produtos?.map((item) => withTypedTaxes(priced(context, item, nfe))),
        pagamentos: nfe.pagamentos,
      }),
    };
  });
  // The id may stand beside the note or inside it. With a mask, the named members are first laid
  // over the stored note, so withHeader sees a whole note either way.
  rule(method.update, ({ id, nfe = {}, updateMask }, context) => ({
    nfe: change(context, id || nfe.id, (note) =>
      withHeader(context, note, updateMask?.paths?.length ? changed(NfeSchema, note, nfe, updateMask) : nfe),
    ),
  }));
  // One transaction, because followers, orders and the note itself are changed one after another,
  // and a failure in between must undo all of it.
  rule(method.delete, ({ id, hard }, context) =>
    context.transaction(() => {
      const note = noteOf(context, id, tipo);
      // A number belongs to the issuer's own sequence, which must not get a gap without a record.
      // Incoming notes bear the supplier's number, so theirs does not prevent deletion.
      if (note.numero && !isIncoming(note))
        throw invalid(
          `A ${labelOf(note)} já tem número e não pode ser excluída. Corrija-a e autorize de novo, ou inutilize o número em DF-e, Inutilizações.`,
        );
      demandOpen(note);
      // Told after the checks, while the note is still stored. Both calls get copies, so the
      // stored note is not altered by the blanked members.
      tellFollowers(context, { ...note, situacao: "" });
      tellOrders(context, { ...note, id: "", situacao: "", urlDanfe: "" });
      notes(context).delete(id!, hard);
      return { id };
    }),
  );

  rule(method.addProduto, ({ nfeId, produto = {} }, context) => {
    demandOwnItems(tipo);
    demandNoSale(context, noteOf(context, nfeId, tipo));
    // The page sends the line's id, so that a retry adds no second one. Its quantity may have changed since.
    const id = produto.id || newId();
    // With the id settled outside, the search in the note and the answer below use the same one.
    const nfe = change(context, nfeId, (note) => {
      const { produtos = [] } = note;
      const known = produtos.find((item) => item.id === id);
      // The same id with the same quantity is a retry, and the note stays as it is. Another
      // quantity replaces the line: 2 and then 3 leave one line of 3, not 5.
      if (known && Number(known.quantidade) === Number(produto.quantidade)) return note;
      const item = { ...completed(context, withTypedTaxes(priced(context, produto, note))), id };
      return { ...note, produtos: known ? replaced(produtos, id, item) : [...produtos, item] };
    });
    // Returns the line from the changed note, not the one sent, as pricing and completion have
    // filled it in.
    return { nfe, produto: nfe.produtos!.find((item) => item.id === id) };
  });
  // Own and incoming items part ways here. An own item has its typed taxes marked, is converted if
  // its unit changed, and is then priced against the former one. An incoming item starts again
  // from what was sent, gets a stock unit for a new link, and then has the supplier's values laid
  // back over it. conversaoUn and conversaoFator are not among those, so they survive that step.
  rule(method.updateProduto, ({ nfeId, id, produto: sent = {}, updateMask }, context) => {
    const nfe = change(context, nfeId, (note) => {
      const rows = note.produtos ?? [];
      const before = rows[positionOf(rows, id)];
      const produto = updateMask?.paths?.length ? changed(NfeProdutoSchema, before, sent, updateMask) : sent;
      const typed = withTypedTaxes(produto, before);
      const own = before.un === typed.un ? typed : inOtherUnit(context, typed);
      const item = isIncoming(note)
        ? incomingItem(inStockUnit(context, produto, before), before)
        : pricedAnew(context, own, before);
      // Gets the item as it will be stored and the former one, so it must run before the row is
      // replaced in the note.
      if (isIncoming(note)) tellFewer(context, note, item, before);
      return { ...note, produtos: replaced(rows, id, item) };
    });
    return { nfe, produto: nfe.produtos!.find((item) => item.id === id) };
  });
  rule(method.deleteProduto, ({ nfeId, id }, context) => {
    demandOwnItems(tipo);
    return { result: "ok", nfe: change(context, nfeId, (note) => ({ ...note, produtos: removed(note.produtos, id) })) };
  });
  rule(method.alteracaoConjuntaItens, ({ nfeId, itemIds = [], tributacao = {} }, context) => {
    const chosen = new Set(itemIds);
    const nfe = change(context, nfeId, (note) => ({
      ...note,
      produtos: note.produtos?.map((item) =>
        chosen.has(item.id!) ? pricedAnew(context, withTaxation(item, tributacao), item) : item,
      ),
    }));
    // Counts the items found in the note, not the ids sent: of three ids, one already deleted, the
    // answer is 2.
    return { itensAlterados: nfe.produtos?.filter(({ id }) => chosen.has(id!)).length ?? 0 };
  });

  // Several payments can come at once. If one is refused, the error leaves the whole change, and
  // none of them is added.
  rule(method.addPagamento, ({ nfeId, pagamentos = [] }, context) => ({
    nfe: change(context, nfeId, (note) => ({
      ...note,
      pagamentos: pagamentos.reduce<NfePagamentoJson[]>(
        (rows, payment) => added(rows, paymentOf(context, payment)),
        note.pagamentos ?? [],
      ),
    })),
  }));
  rule(method.updatePagamento, ({ nfeId, id, pagamento: row = {}, updateMask: mask }, context) => {
    const nfe = change(context, nfeId, (note) => {
      // The mask is applied first, and paymentOf then checks the complete row. So a change of
      // method alone still has the stored amount to pass the check with.
      const typed = typedRow(NfePagamentoSchema, note.pagamentos, { id, row, mask });
      return { ...note, pagamentos: replaced(note.pagamentos, id, paymentOf(context, typed)) };
    });
    return { nfe, pagamento: nfe.pagamentos!.find((row) => row.id === id) };
  });
  rule(method.deletePagamento, ({ nfeId, id }, context) => ({
    result: "ok",
    nfe: change(context, nfeId, (note) => ({ ...note, pagamentos: removed(note.pagamentos, id) })),
  }));

  rule(method.addReferencia, ({ nfeId, referencia = {} }, context) => ({
    nfe: change(context, nfeId, (note) => {
      const chave = referenceKey(referencia.chave);
      // Compares keys and not ids, so the same note cannot be added as a second row.
      if (note.referencias?.some((row) => row.chave === chave))
        throw invalid("Esta nota já está entre as referências.", "referencia.chave");
      return {
        ...note,
        referencias: added(note.referencias, {
          createdAt: new Date().toISOString(),
          userName: context.caller.user?.name,
          chave,
        }),
      };
    }),
  }));
  // Takes no mask: the sent row replaces the stored one whole, with its key cleaned and its id
  // kept.
  rule(method.updateReferencia, ({ nfeId, id, referencia = {} }, context) => {
    const chave = referenceKey(referencia.chave);
    const nfe = change(context, nfeId, (note) => ({
      ...note,
      referencias: replaced(note.referencias, id, { ...referencia, chave }),
    }));
    return { nfe, referencia: nfe.referencias!.find((row) => row.id === id) };
  });
  rule(method.deleteReferencia, ({ nfeId, id }, context) => ({
    result: "ok",
    nfe: change(context, nfeId, (note) => ({ ...note, referencias: removed(note.referencias, id) })),
  }));

  rule(method.addDuplicata, ({ nfeId, duplicata = {} }, context) => ({
    nfe: change(context, nfeId, (note) => {
      // A duplicata without a number gets its place in the list: after two stored ones, "3".
      const numero = duplicata.numero || String((note.duplicatas?.length ?? 0) + 1);
      return { ...note, duplicatas: added(note.duplicatas, { ...duplicata, numero }) };
    }),
  }));
  rule(method.updateDuplicata, ({ nfeId, id, duplicata: row = {}, updateMask: mask }, context) => {
    const nfe = change(context, nfeId, (note) => {
      const typed = typedRow(NfeDuplicataSchema, note.duplicatas, { id, row, mask });
      return { ...note, duplicatas: replaced(note.duplicatas, id, typed) };
    });
    return { nfe, duplicata: nfe.duplicatas!.find((row) => row.id === id) };
  });
  rule(method.deleteDuplicata, ({ nfeId, id }, context) => ({
    result: "ok",
    nfe: change(context, nfeId, (note) => ({ ...note, duplicatas: removed(note.duplicatas, id) })),
  }));

  // createdAt is set before the spread, so a time sent with the volume takes precedence.
  rule(method.addVolume, ({ nfeId, volume = {} }, context) => ({
    nfe: change(context, nfeId, (note) => ({
      ...note,
      volumes: added(note.volumes, { createdAt: new Date().toISOString(), ...volume }),
    })),
  }));
  rule(method.updateVolume, ({ nfeId, id, volume: row = {}, updateMask: mask }, context) => {
    const nfe = change(context, nfeId, (note) => {
      const typed = typedRow(NfeVolumeSchema, note.volumes, { id, row, mask });
      return { ...note, volumes: replaced(note.volumes, id, typed) };
    });
    return { nfe, volume: nfe.volumes!.find((row) => row.id === id) };
  });
  rule(method.deleteVolume, ({ nfeId, id }, context) => ({
    result: "ok",
    nfe: change(context, nfeId, (note) => ({ ...note, volumes: removed(note.volumes, id) })),
  }));
}

// Each call registers the same set of methods for one kind. What a kind does not allow is refused
// inside the rules, such as creating a note of "nfeentrada".
serve("nfe", NfeService);
serve("nfce", NfceService);
serve("nfeentrada", NfeEntradaService);
