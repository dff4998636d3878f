/** Creates notes of services from sales. Further calls return the same notes. */
import type { ImpostosJson, NfseJson, ServicoItemJson } from "#schema/nfse/nfse_pb.js";
import type { PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { formataDinheiro } from "../../../../src/core/format/numbers.ts";
import { onlyCpfCnpj, onlyNumber } from "../../../../src/core/format/text.ts";
import {
  addCents,
  fromCents,
  lineTotal,
  proportion,
  round,
  share,
  sum,
  toCents,
  type Cents,
} from "../../../../src/core/money/money.ts";
import { documentLabel, documentType, referenceTo } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { isLeftFromBefore } from "../../../../src/modules/nfse/shared/rules.ts";
import { serviceNotesOn } from "../../../../src/modules/orders/shared/notes.ts";
import { withLineKeys } from "../../../../src/modules/orders/shared/lineKeys.ts";
import { asCharged, isEffective } from "../../../../src/modules/orders/shared/totals.ts";
import type { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";
import { demandOneCustomer, demandReleased, proportionalOfGoods } from "../../nfe/shared/fromOrders.ts";
import { keptOf } from "../../nfe/shared/kept.ts";
import { orderOrigin, ordersOf, salesWith } from "../../nfe/shared/noteSales.ts";
import { customerNow } from "../../orders/shared/customerNow.ts";
import { ROUNDING } from "../../nfe/shared/orders.ts";
import { isServiceProduct, surchargeOnServices } from "../../nfe/shared/services.ts";
import { orders } from "../../orders/shared/orders.ts";
import { purchaseOf } from "../../orders/shared/purchase.ts";
import { debtsOfSale } from "../../orders/shared/saleTitles.ts";
import { isBooked, isReturn } from "../../titles/shared/debt.ts";
import { issueNote } from "./emission.ts";
import {
  changeNote,
  completed,
  computed,
  customerOf,
  inRegimeOfMonth,
  keepNote,
  labelOf,
  makeNote,
  mayChange,
  notes,
} from "./notes.ts";
import { chargedFor, tellOrders } from "./orders.ts";
import { demandNoTwin } from "./twins.ts";
import { whereBefore } from "./works.ts";

const gone = new Set<string | undefined>(["SITUACAO_CANCELADA", "SITUACAO_SUBSTITUIDA"]);

type Line = Pick<
  PedidoServicoJson,
  "id" | "quantidade" | "valorUnitario" | "descontoValor" | "descontoRateado" | "acrescimoValor" | "un" | "obs"
>;

/** Converts a line; a surcharge is added to the price that the customer pays. */
function itemOf(line: Line, extra: number, more: ServicoItemJson): ServicoItemJson {
  const quantidade = Number(line.quantidade ?? 0);
  const added = toCents(sum([line.acrescimoValor, fromCents(extra)]));
  const valorUnitario =
    added && quantidade
      ? round(Number(line.valorUnitario ?? 0) + fromCents(added) / quantidade, 10)
      : Number(line.valorUnitario ?? 0);
  return {
    id: newId(),
    vendaItemId: line.id,
    quantidade,
    valorUnitario,
    un: line.un,
    obs: line.obs?.slice(0, 500),
    descontoIncondicional: sum([line.descontoValor, line.descontoRateado]),
    ...more,
  };
}

function serviceOf(line: PedidoServicoJson, extra: number): ServicoItemJson {
  const coding = line.nfse?.codigoServicoCodigo
    ? {
        codigoServico: onlyNumber(line.nfse.codigoServicoCodigo),
        descricaoServico: line.nfse.codigoServicoNome,
        cnae: line.nfse.cnaeCodigo,
        codigoNbs: line.nfse.codigoNbs,
      }
    : {};
  return itemOf(line, extra, { servicoId: line.servicoId, servicoNome: line.servicoNome, ...coding });
}

function productOf(context: Context, line: PedidoProdutoJson, extra: number): ServicoItemJson {
  const own = context.records(ProdutoSchema).find(line.produtoId ?? "")?.servicoNfse ?? {};
  return itemOf(line, extra, {
    servicoNome: line.nome,
    codigoServicoId: own.codigoServicoId,
    codigoServico: onlyNumber(own.codigoServicoCodigo),
    descricaoServico: own.codigoServicoNome,
    cnae: own.cnaeCodigo,
    codigoNbs: own.codigoNbs,
  });
}

/**
 * The services of a sale, with products that are legally services. The sale's freight and a surcharge in reais belong to its goods, if it has any;
 * a percentage and the proportional amount of a contract's cycle are shared by both. Nothing is charged for a courtesy, so nothing of it belongs on
 * a note.
 */
function itemsOf(context: Context, order: PedidoJson): ServicoItemJson[] {
  if (order.contract?.courtesy) return [];
  const { servicos = [], valorFrete } = order;
  const { produtos = [], acrescimoValor } = keptOf(context, order);
  const sold = servicos.filter(({ quantidade, total }) => Number(quantidade) > 0 && Number(total ?? 0) > 0);
  const products = produtos.filter((line) => isServiceProduct(context, line) && Number(line.quantidade) > 0);
  const hasGoods = produtos.some((line) => !isServiceProduct(context, line) && !line.comodato);
  const weights = [...sold.map(({ total }) => total), ...products.map(({ valorTotal }) => valorTotal)];
  const beside = toCents(order.contract?.proporcional) - proportionalOfGoods(context, order);
  const ofLines = surchargeOnServices(context, order);
  const ofAll = hasGoods ? 0 : toCents(valorFrete) + (ofLines ? 0 : toCents(acrescimoValor));
  const parts = share(weights.length ? beside + ofAll : 0, weights);
  const extra = [...sold, ...products].map(({ id = "" }, place) => parts[place]! + (ofLines?.get(id) ?? 0));
  return [
    ...sold.map((line, place) => serviceOf(line, extra[place]!)),
    ...products.map((line, place) => productOf(context, line, extra[sold.length + place]!)),
  ];
}

/** The customer with his current address, since cycles of contracts are created weeks before their notes. */
function customerFrom(context: Context, order: PedidoJson, pessoaId = ""): NfseJson["tomador"] {
  const pessoa = customerNow(context, order.pessoa) ?? {};
  const person = context.records(PersonSchema).find(pessoaId || pessoa.id || "");
  if (person && pessoaId && pessoaId !== pessoa.id) return customerOf(person);
  const known = person ? customerOf(person) : { codigoPais: "1058" };
  const endereco = pessoa.endEndereco
    ? {
        cep: pessoa.endCep,
        logradouro: pessoa.endEndereco,
        numero: pessoa.endNumero,
        bairro: pessoa.endBairro?.slice(0, 60),
        municipio: pessoa.endCidade,
        codigoMunicipio: pessoa.endCidadeCodigo,
        uf: pessoa.endUf,
      }
    : known.endereco;
  return {
    ...known,
    endereco,
    id: pessoa.id,
    nome: pessoa.nome?.slice(0, 150) || known.nome,
    cpfCnpj: onlyCpfCnpj(pessoa.cpfCnpj) || known.cpfCnpj,
    email: pessoa.email || known.email,
    fone: pessoa.telefone || known.fone,
  };
}

/** Whose name people have put on the note of the contract's last month, such as that of a child's mother: the next one bears it too. */
function payerBefore(
  context: Context,
  sale: PedidoJson,
  customer: NfseJson["tomador"],
  earlier: readonly NfseJson[],
): NfseJson["tomador"] {
  const last = earlier.findLast(({ situacao }) => situacao === "SITUACAO_AUTORIZADA");
  const before = last && orders(context).find(ordersOf(last)[0] ?? "")?.pessoa;
  const { id = "", nome, cpfCnpj } = last?.tomador ?? {};
  // His own document may have been corrected since.
  const isCorrected = Boolean(customer?.cpfCnpj) && nome === customer!.nome;
  const isCustomer = isCorrected || [onlyCpfCnpj(before?.cpfCnpj), customer?.cpfCnpj].includes(cpfCnpj);
  if (!cpfCnpj || isCustomer || before?.id !== sale.pessoa?.id) return undefined;
  const person = context.records(PersonSchema).find(id);
  return onlyCpfCnpj(person?.cpfCnpj) === cpfCnpj ? customerOf(person!) : last!.tomador;
}

/** What was withheld from services worth `before`, now that they are worth `price`. */
function withheldFrom({ issReter, valorInss, valorIr, valorCsll }: ImpostosJson = {}, price: Cents, before: Cents) {
  const now = (value: ImpostosJson["valorIr"]) => fromCents(proportion(toCents(value), price, before));
  return { issReter, valorInss: now(valorInss), valorIr: now(valorIr), valorCsll: now(valorCsll) };
}

/** Who withheld taxes from a service in a contract's last month, or on a note that was cancelled, does so on the next one, by its price. */
function withheldBefore(
  servicos: readonly ServicoItemJson[],
  tomador: NfseJson["tomador"],
  earlier: readonly NfseJson[],
): NfseJson {
  const last = earlier.findLast(
    (note) =>
      wasIssued(note) &&
      note.tomador?.cpfCnpj === tomador?.cpfCnpj &&
      codeOf(note.servicos?.[0] ?? {}) === codeOf(servicos[0] ?? {}),
  );
  if (!toCents(last?.impostos?.valorRetido)) return {};
  return {
    impostos: withheldFrom(last!.impostos, addCents(servicos.map(chargedFor)), toCents(last!.total)),
    pisCofins: { tipoRetencao: last!.pisCofins?.tipoRetencao },
  };
}

interface ServiceNoteRequest {
  ids: readonly string[];
  /** Replaces the sale's customer. */
  pessoaId?: string;
  /** The month to which new notes belong; today's if it is missing. */
  dataCompetencia?: string;
}

/** Notes of these sales that are valid, or may still become so. */
function standingOf(context: Context, sales: readonly PedidoJson[]): NfseJson[] {
  const ids = new Set(sales.flatMap((order) => serviceNotesOn(order).map(({ id }) => id)));
  return [...ids].flatMap((id) => notes(context).find(id) ?? []).filter(({ situacao }) => !gone.has(situacao));
}

/** Notes of these sales that were cancelled, the last one at the end. */
const cancelledOf = (context: Context, sales: readonly PedidoJson[]): NfseJson[] =>
  notes(context)
    .list({
      match: { situacao: "SITUACAO_CANCELADA" },
      conditions: [
        { fieldName: "origens", operator: "IN", value: sales.map(({ id }) => `'${orderOrigin(id!)}'`).join() },
      ],
    })
    .toSorted((a, b) => (a.dataHoraEmissao ?? "").localeCompare(b.dataHoraEmissao ?? ""));

const wasIssued = ({ situacao }: NfseJson): boolean =>
  situacao === "SITUACAO_AUTORIZADA" || situacao === "SITUACAO_CANCELADA";

const MONTHS = 12;
/** Notes of the contract's last month that had any: others may have been free, or their note was cancelled. */
function notesBefore(context: Context, sale: PedidoJson): NfseJson[] {
  let month: PedidoJson | undefined = sale;
  for (let count = 0; count < MONTHS && month?.contract?.renewalNumber; count++) {
    month = orders(context).find(month.origemId ?? "");
    const found = month ? [...cancelledOf(context, [month]), ...standingOf(context, [month])] : [];
    if (found.some(wasIssued)) return found;
  }
  return [];
}

const codeOf = ({ codigoTributacaoNacional = "" }: ServicoItemJson): string => codigoTributacaoNacional;

/** Groups items by service code, since a note can have only one. Those without a code join the first group. */
function byCode(items: readonly ServicoItemJson[]): ServicoItemJson[][] {
  const codes = [...new Set(items.flatMap(({ codigoTributacaoNacional }) => codigoTributacaoNacional || []))];
  if (codes.length < 2) return items.length ? [[...items]] : [];
  return codes.map((code) => items.filter((item) => (item.codigoTributacaoNacional || codes[0]) === code));
}

/** The services that are not in a note yet. A line that was typed again counts for one of them. */
function unnoted(items: readonly ServicoItemJson[], living: readonly NfseJson[]): ServicoItemJson[] {
  const lines = living.flatMap(({ servicos = [] }) => servicos);
  const known = new Set(lines.map(({ vendaItemId }) => vendaItemId));
  const left = items.filter(({ vendaItemId }) => !known.has(vendaItemId));
  for (const { servicoId } of lines.filter(({ vendaItemId }) => !vendaItemId))
    left.splice(
      Math.max(
        0,
        left.findIndex((item) => item.servicoId === servicoId),
      ),
      1,
    );
  return left;
}

/**
 * What is left of works of which sent notes bear a part, such as the half that the customer has paid in advance. Amounts that were lowered since by
 * a discount in the note, a replaced note, a return or a contract's balance leave nothing.
 */
function restsOf(
  items: readonly ServicoItemJson[],
  living: readonly NfseJson[],
  sales: readonly PedidoJson[],
): ServicoItemJson[] {
  const isLowered =
    sales.some(({ contract, valorDevolvido }) => contract || Object.values(valorDevolvido ?? {}).some(Number)) ||
    living.some((note) => mayChange(note) || note.notaSubstituta?.eSubstituidora);
  if (isLowered) return [];
  const lines = living.flatMap(({ servicos = [] }) => servicos);
  return items.flatMap((item) => {
    const noted = lines.filter(({ vendaItemId }) => vendaItemId && vendaItemId === item.vendaItemId);
    const discount = addCents(noted.map(({ descontoIncondicional }) => toCents(descontoIncondicional)));
    const given = Math.max(0, discount - toCents(item.descontoIncondicional));
    const left = chargedFor(item) - addCents(noted.map(chargedFor)) - given;
    return noted.length && left > ROUNDING
      ? { ...item, quantidade: 1, valorUnitario: fromCents(left), descontoIncondicional: 0 }
      : [];
  });
}

const priceOf = ({ valorUnitario, quantidade }: ServicoItemJson): Cents => lineTotal(valorUnitario, quantidade);

/**
 * A discount on the whole sale is shared by all of its lines, so a new one would change what sent notes say of the others. They keep their part,
 * and what was added has the rest; where that is no discount any more, the items stay as they are.
 */
function besideSent(items: readonly ServicoItemJson[], living: readonly NfseJson[]): ServicoItemJson[] {
  const lines = living.filter((note) => !mayChange(note)).flatMap(({ servicos = [] }) => servicos);
  const noted = new Map(lines.map((line) => [line.vendaItemId, toCents(line.descontoIncondicional)]));
  let left = 0;
  const own = items.map((item) => {
    const discount = noted.get(item.vendaItemId);
    if (discount === undefined) return item;
    left += toCents(item.descontoIncondicional) - discount;
    return { ...item, descontoIncondicional: fromCents(discount) };
  });
  const all = own.map((item) => {
    if (!left || noted.has(item.vendaItemId)) return item;
    const before = toCents(item.descontoIncondicional);
    const discount = Math.min(priceOf(item), Math.max(0, before + left));
    left -= discount - before;
    return { ...item, descontoIncondicional: fromCents(discount) };
  });
  return left ? [...items] : all;
}

/** Moves items with another code than the first into notes of their own. */
function withOneCode(context: Context, note: NfseJson): NfseJson {
  const [own, ...others] = byCode(note.servicos ?? []);
  return others.length && mayChange(note) ? keepNote(context, computed(context, { ...note, servicos: own })) : note;
}

/**
 * What the customer was let off of the services because he paid early. Parents deduct from their tax what they have really paid. What goods have
 * cost, went back, or was kept for a tax is no discount of the service.
 */
function givenForPaying(context: Context, { pagamentos, valorTotalServico, valorTotalProduto }: PedidoJson): Cents {
  const given = debtsOfSale(context, { pagamentos: pagamentos?.filter(isEffective) })
    .filter(({ descontoDiaPercentual, descontoDiaValor }) => descontoDiaPercentual || descontoDiaValor)
    .flatMap(({ pagamentos: paid = [] }) => paid.filter((payment) => isBooked(payment) && !isReturn(payment)))
    .map(({ valorDesconto }) => valorDesconto);
  return proportion(
    toCents(sum(given)),
    toCents(valorTotalServico),
    toCents(sum([valorTotalServico, valorTotalProduto])),
  );
}

/**
 * The sales' notes, one for each service code: existing ones, and new ones for the rest. The caller must have checked that the user may see the
 * sales.
 */
export function notesFromOrders(context: Context, { ids, pessoaId, dataCompetencia }: ServiceNoteRequest): NfseJson[] {
  return context.transaction(() => {
    const chosen = ids.map((id) => orders(context).get(id));
    if (!chosen.length) throw invalid("Escolha os pedidos da nota.", "ids");
    const sales = salesWith(chosen, (order) => itemsOf(context, order).length);
    const living = standingOf(context, sales).map((note) => withOneCode(context, note));
    const missing =
      living.length && sales.find(({ id }) => !living.every(({ origens }) => origens?.includes(orderOrigin(id!))));
    if (missing)
      throw invalid(
        `Um dos pedidos já tem uma NFS-e, sem ${documentLabel(missing)}. Gere as notas em separado.`,
        "ids",
      );
    const items = besideSent(
      withLineKeys(sales).flatMap((order) => itemsOf(context, order)),
      living,
    );
    const drafted = new Set(living.filter(mayChange).flatMap(({ servicos = [] }) => servicos.map(codeOf)));
    // What was taken out of a draft, such as the next stage of a work, waits until that one is issued.
    const due = [...unnoted(items, living), ...restsOf(items, living, sales)]
      .map((item) => completed(context, item))
      .filter((item) => !drafted.has(codeOf(item)));
    if (living.length && !due.length) return living;
    for (const order of sales) {
      if (order.situacao === "CANCELADO" || documentType(order.tipo).isOffer)
        throw invalid(`${documentLabel(order)} não pode gerar uma nota.`, "ids");
      if (order.contract?.courtesy)
        throw invalid(`${documentLabel(order)} é cortesia e não é cobrado: não há nota a emitir.`, "ids");
      if (order.contract?.firstId && !toCents(order.valorTotal))
        throw invalid(`${documentLabel(order)} não custa nada: um crédito o pagou, e não há nota a emitir.`, "ids");
      demandReleased(context, order);
    }
    if (!pessoaId) demandOneCustomer(sales);
    if (!due.length) throw invalid("Não há serviços para a nota. Os produtos vão na NF-e ou na NFC-e.", "ids");
    const [first] = sales;
    const months = notesBefore(context, first!);
    const customer = living[0]?.tomador ?? customerFrom(context, first, pessoaId);
    const tomador = living.length || pessoaId ? customer : (payerBefore(context, first!, customer, months) ?? customer);
    const groups = byCode(due);
    const earlier = [...months, ...cancelledOf(context, sales)];
    const descontoCondicional =
      living.length || groups.length > 1
        ? 0
        : fromCents(addCents(sales.map((order) => givenForPaying(context, order))));
    const made = groups.map((servicos) =>
      makeNote(context, {
        ...(descontoCondicional && { descontoCondicional }),
        ...(dataCompetencia && { dataCompetencia }),
        ...whereBefore({ servicos }, [...earlier, ...living]),
        ...withheldBefore(servicos, tomador, earlier),
        tomador,
        semTomador: !tomador?.nome,
        informacoesComplementares: { numeroPedido: purchaseOf(sales)?.orderNumber },
        obs: referenceTo(sales),
        origens: sales.map(({ id }) => orderOrigin(id!)),
      }),
    );
    for (const note of made) tellOrders(context, note);
    return [...living, ...made];
  });
}

/** Refuses to send a draft of a contract's month of which a part was given back: only people know what was served. */
function demandServed(context: Context, note: NfseJson): void {
  const back = sum(ordersOf(note).map((id) => Math.max(0, Number(orders(context).find(id)?.contract?.acertado ?? 0))));
  if (back && mayChange(note))
    throw new Refusal(
      409,
      "VALOR_DEVOLVIDO",
      `${formataDinheiro(back)} deste período foram devolvidos. A nota está em NFS-e: deixe nela o valor do que foi prestado, e emita-a lá.`,
    );
}

/** Creates the notes and, if wanted, sends them. Without an answer they are PROCESSANDO. After a rejection the others are still sent. */
export async function issueFromOrders(
  context: Context,
  request: ServiceNoteRequest & { apenasGerar?: boolean; maisUma?: boolean },
): Promise<void> {
  const failures: Refusal[] = [];
  for (const note of notesFromOrders(context, request))
    if (!request.apenasGerar)
      try {
        demandServed(context, note);
        if (!request.maisUma) demandNoTwin(context, note);
        if (!request.dataCompetencia && isLeftFromBefore(note))
          changeNote(context, note.id, (own) =>
            inRegimeOfMonth(context, { ...own, dataCompetencia: new Date().toISOString() }, own),
          );
        await issueNote(context, note.id!);
      } catch (error) {
        if (!(error instanceof Refusal)) throw error;
        failures.push(error);
      }
  if (failures.length) throw failures[0];
}

const servicesOf = (items: readonly ServicoItemJson[]): string =>
  JSON.stringify(items.map(({ id: _, ...item }) => item));
const amountsOf = (items: readonly ServicoItemJson[]): string =>
  items
    .map(chargedFor)
    .sort((a, b) => a - b)
    .join();

/** The sales of a note and the price of their services, if that differs from the note's. */
export function otherwiseSold(context: Context, note: NfseJson): { sales: PedidoJson[]; total: number } | undefined {
  const sales = ordersOf(note).flatMap((id) => orders(context).find(id) ?? []);
  const others = standingOf(context, sales).filter(({ id }) => id !== note.id);
  const named = new Set(note.servicos?.map(({ vendaItemId }) => vendaItemId));
  const items = unnoted(
    withLineKeys(sales).flatMap((order) => itemsOf(context, order)),
    others,
    // What was added later waits for a note of its own, where each service of this one is known.
  ).filter(({ vendaItemId }) => named.has(undefined) || named.has("") || named.has(vendaItemId));
  const cents = addCents(items.map(chargedFor));
  return sales.length && cents !== toCents(note.total) ? { sales, total: fromCents(cents) } : undefined;
}

/**
 * Updates unsent notes after a change of their sale. Sent ones stay: their sale can only be changed to what the note says, such as after the note
 * was replaced.
 */
export function followSale(context: Context, order: PedidoJson, before: PedidoJson): void {
  const living = standingOf(context, [order]);
  const drafts = living.filter(mayChange);
  const sent = living.filter((note) => !mayChange(note));
  if (!living.length) return;
  const itemsWith = (own: PedidoJson) =>
    besideSent(
      withLineKeys(
        [...new Set(living.flatMap(ordersOf))].map((id) => (id === order.id ? own : orders(context).get(id))),
      ).flatMap((sale) => itemsOf(context, sale)),
      living,
    );
  const [now, then] = [itemsWith(order), itemsWith(before)];
  const isOther = servicesOf(now) !== servicesOf(then);
  if (isOther && sent.length) {
    const noted = sent.flatMap(({ servicos = [] }) => servicos);
    // What was added since goes on a further note.
    const under = (items: ServicoItemJson[]) => {
      const free = unnoted(items, sent);
      return items.filter((item) => !free.includes(item));
    };
    // Ignore discounts that were agreed with an online charge, and what came back: its note is cancelled or replaced afterwards.
    const [charged, wasCharged] = [order, before].map((own) =>
      servicesOf(under(itemsWith({ ...asCharged(own), valorDevolvido: {} }))),
    );
    if (charged !== wasCharged && amountsOf(under(now)) !== amountsOf(noted)) {
      const lineOf = (items: ServicoItemJson[], id?: string) =>
        servicesOf(items.filter(({ vendaItemId }) => vendaItemId === id));
      const changes = ({ vendaItemId: id }: ServicoItemJson) => lineOf(now, id) !== lineOf(then, id);
      const bearer = sent.find(({ servicos = [] }) => servicos.some(changes)) ?? sent[0]!;
      throw new Refusal(
        409,
        "NOTA_VALIDA",
        `Os serviços não podem mais mudar: ${documentLabel(order)} tem a ${labelOf(bearer)} emitida. Cancele ou substitua a nota antes.`,
      );
    }
  }
  const isOtherCustomer = JSON.stringify(order.pessoa) !== JSON.stringify(before.pessoa);
  const known = new Set(then.map(({ vendaItemId }) => vendaItemId));
  const added = unnoted(now, living)
    .filter(({ vendaItemId }) => !known.has(vendaItemId))
    .map((item) => completed(context, item));
  const [first, ...others] = drafts.filter(({ servicos = [] }) => servicos.some(({ vendaItemId }) => vendaItemId));
  /** Add it to the draft with the same code, if there is one. */
  const placeOf = ({ codigoTributacaoNacional: code }: ServicoItemJson) =>
    others.find(({ servicos = [] }) => servicos.some((item) => item.codigoTributacaoNacional === code)) ?? first;
  for (const note of drafts) {
    const { servicos = [] } = note;
    const isHis = isOtherCustomer && (note.tomador?.id ?? "") === (before.pessoa?.id ?? "");
    const follows = isOther && (note === first || others.includes(note));
    if (!follows && !isHis) continue;
    // Keep codes that were typed into a line.
    const own = now.flatMap((item) => {
      const line = servicos.find(({ vendaItemId }) => vendaItemId === item.vendaItemId);
      const { quantidade, valorUnitario, descontoIncondicional, servicoNome } = item;
      return line ? { ...line, quantidade, valorUnitario, descontoIncondicional, servicoNome } : [];
    });
    const typed = servicos.filter(({ vendaItemId }) => !vendaItemId);
    const tomador = isHis ? customerFrom(context, order) : note.tomador;
    const next = follows ? [...own, ...added.filter((item) => placeOf(item) === note), ...typed] : servicos;
    const [price, worth] = [next, servicos].map((items) => addCents(items.map(chargedFor)));
    keepNote(
      context,
      computed(context, {
        ...note,
        tomador,
        semTomador: isHis ? !tomador?.nome : note.semTomador,
        servicos: next,
        ...(worth && { impostos: { ...note.impostos, ...withheldFrom(note.impostos, price!, worth) } }),
      }),
    );
  }
}
