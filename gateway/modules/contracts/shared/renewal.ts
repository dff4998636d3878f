/** Renews contracts: each cycle has exactly one next cycle, however often it is asked for. */
import { BillingPlanSchema } from "#schema/billingplan/billingplan_pb.js";
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { PersonSchema } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ServicoSchema, type ServicoJson } from "#schema/servico/servico_pb.js";
import { dayOf, startOf, today } from "../../../../src/core/money/days.ts";
import {
  CONTRACT,
  isHalted,
  lastingProducts,
  lastingServices,
} from "../../../../src/modules/contracts/shared/cycles.ts";
import { documentLabel } from "../../../../src/modules/orders/shared/documentTypes.ts";
import { isLent } from "../../../../src/modules/orders/shared/lent.ts";
import type { Line } from "../../../../src/modules/contracts/shared/rising.ts";
import { Context } from "../../../core/context.ts";
import { invalid, Refusal } from "../../../core/errors.ts";
import { apart } from "../../../core/once.ts";
import { eachAlone } from "../../../core/pieces.ts";
import { followRecords } from "../../../core/records.ts";
import { continueExample } from "../../../core/samples/examples.ts";
import { customerNow } from "../../orders/shared/customerNow.ts";
import { byThoseHere, continuedDocument, copyOf } from "../../orders/shared/documents.ts";
import { withoutUsualParts, withPartsOfToday } from "../../orders/shared/lines.ts";
import { changeOrder, orders, withEvent } from "../../orders/shared/orders.ts";
import { salesSettings } from "../../orders/shared/settings.ts";
import { withLinesOf } from "../cycleDocument.ts";
import { lastingStop, lineId, rhythmOf, withoutStop } from "../facts.ts";
import { contractOf, settleContract } from "./contract.ts";
import { takenOver } from "./merged.ts";

/** Changes the new cycle before it is stored, such as to readjusted prices. */
type Preparation = (context: Context, next: PedidoJson, last: PedidoJson, byCatalogue: boolean) => PedidoJson;
const preparations: Preparation[] = [];
export const beforeRenewing = (prepare: Preparation): void => void preparations.push(prepare);

export interface Renewal {
  /** Use the register's current prices instead of the last cycle's; missing: as the settings say. */
  useCurrentPrices?: boolean;
}

/** Other renewable documents, such as membership cards. They set their own dates when they are stored. */
const others = new Set<string>();
export const renewAlso = (tipo: string): void => void others.add(tipo);
export const renewedTypes = (): string[] => [CONTRACT, ...others];

/** Lent items in the new cycle: the same units, linked to their first line, and without leaving stock again. */
const goesOn = (copy: PedidoJson, { produtos: before = [] }: PedidoJson): PedidoJson["produtos"] =>
  copy.produtos?.map((line, index) => {
    const first = before[index]!;
    return isLent(line)
      ? {
          ...line,
          serial: first.serial,
          valorReposicao: first.valorReposicao,
          pedidoProdutoId: first.pedidoProdutoId || first.id,
          skipStockDecrease: true,
        }
      : line;
  });

function demandRenewable({ contract = {} }: PedidoJson): void {
  if (contract.takenBack)
    throw invalid("Este ciclo foi desfeito com o cancelamento do contrato. Renove a partir do ciclo anterior.");
  if (isHalted(contract)) {
    const state = contract.status === "CONTRACT_STATUS_SUSPENDED" ? "suspenso" : "cancelado";
    throw new Refusal(409, "CONTRATO_PARADO", `O contrato está ${state}. Reative-o antes de renovar.`);
  }
  if (!contract.recurrenceDueDate) throw invalid("Este contrato não tem a data do próximo ciclo.");
}

/** Dates and rhythm of the next cycle. */
type Terms = Pick<
  ContractJson,
  "previousDueDate" | "recurrenceDueDate" | "dueDate" | "recurrenceType" | "recurrenceIncrement"
>;

const isAhead = ({ previousDueDate = "" }: Terms): boolean =>
  previousDueDate !== "" && dayOf(previousDueDate) > today();

function comingTerms({ id = "", contract = {} }: PedidoJson, own: Terms): ContractJson {
  const {
    servicesChange: _1,
    recurrenceCreatedId: _2,
    recurrenceCreatedNumber: _3,
    statusReason: _4,
    proporcional: _5,
    balance: _6,
    adjustmentsThisCycleOnly: _7,
    descontoPermanente: _12,
    acrescimoPermanente: _13,
    endTyped: _8,
    openSince: _9,
    acertado: _10,
    encargosDispensados: _11,
    ...lasting
  } = contract;
  return {
    ...lasting,
    ...own,
    status: "CONTRACT_STATUS_ACTIVE",
    firstId: contract.firstId || id,
    renewalNumber: (contract.renewalNumber ?? 0) + 1,
  };
}

/** The document from which the next one is copied, and its dates. */
function nextOf(context: Context, order: PedidoJson): { source: PedidoJson; terms: Terms } {
  const own = { ...order, produtos: lastingProducts(order), servicos: lastingServices(order) };
  if (order.tipo !== CONTRACT) return { source: own, terms: {} };
  // A renewal by hand resumes a contract that was stopped.
  const known = contractOf(context, order);
  const { facts, cycles } = lastingStop(known.facts)
    ? settleContract(context, order, () => withoutStop(known.facts, known.orders, today()))
    : known;
  const next = cycles.find(({ state }) => state === "coming")!;
  const { type: recurrenceType, increment: recurrenceIncrement } = rhythmOf(facts, next.number);
  const { produtos, servicos, ...rest } = withLinesOf(own, next);
  const named = <L extends Line>(lines: L[] = []) =>
    lines.map((line) => ({ ...withoutUsualParts(line), contractLineId: lineId(line) }));
  return {
    source: { ...rest, produtos: named(produtos), servicos: named(servicos) },
    terms: {
      previousDueDate: startOf(next.start),
      recurrenceDueDate: startOf(next.end),
      dueDate: startOf(next.due),
      recurrenceType,
      recurrenceIncrement,
    },
  };
}

/** Resellers pay for their customers, whatever becomes of them. */
function isReseller(context: Context, { vendedor }: PedidoJson): boolean {
  const group = context.records(PersonSchema).find(vendedor?.id ?? "")?.grupoId;
  return context
    .records(BillingPlanSchema)
    .list({ match: { tipoGrupo: "TIPO_GRUPO_VENDEDOR" } })
    .some(({ pessoaId, grupoId }) => (grupoId ? grupoId === group : !pessoaId || pessoaId === vendedor?.id));
}

/** Sellers who have left earn nothing by what comes. */
function soldNow(context: Context, order: PedidoJson): PedidoJson {
  const next = byThoseHere(context, order);
  const hasLeft = next.vendedor !== order.vendedor;
  return hasLeft && isReseller(context, order) ? { ...next, vendedor: order.vendedor } : next;
}

/** Cycles are made two weeks before they begin: who has left meanwhile earns nothing by them either. */
export async function passOverLeavers(context: Context): Promise<void> {
  const left = context.records(PersonSchema).parts(["id"], { match: { status: "PERSON_STATUS_INACTIVE" } });
  const gone = new Set([...left].map(({ id }) => id));
  if (!gone.size) return;
  const coming = orders(context).list({
    match: { tipo: CONTRACT, situacao: "PENDENTE" },
    conditions: [{ fieldName: "contract.previousDueDate", operator: "GTE", value: startOf(today()) }],
  });
  await eachAlone(context, coming, (order) => {
    const { id = "", vendedor, produtos = [], servicos = [] } = order;
    const named = [vendedor?.id, ...produtos.map((line) => line.vendedorId)];
    const found = [...named, ...servicos.flatMap((line) => [line.vendedorId, line.tecnicoId])].filter(
      (one) => one && gone.has(one),
    );
    if (found.some((one) => one !== vendedor?.id) || (found.length && !isReseller(context, order)))
      changeOrder(context, id, (stored) => soldNow(context, stored), { right: null });
  });
}

const withKitsOfToday = (context: Context, order: PedidoJson): PedidoJson => {
  const [produtos, servicos] = [
    withPartsOfToday(context, order.produtos),
    withPartsOfToday(context, order.servicos),
  ] as const;
  const isSame = produtos === order.produtos && servicos === order.servicos;
  return isSame ? order : { ...order, produtos: [...produtos], servicos: [...servicos] };
};

/** Cycles are made two weeks before they begin: a kit whose parts change meanwhile is handed over with the new ones. */
export async function followKits(context: Context): Promise<void> {
  const open = orders(context).list({
    match: { tipo: CONTRACT, situacao: "PENDENTE" },
    conditions: [{ fieldName: "contract.recurrenceDueDate", operator: "GTE", value: startOf(today()) }],
  });
  const coming = open.filter(({ contract = {}, nfeId, nfceId }) => {
    const begin = contract.previousDueDate || contract.startDate;
    return begin && dayOf(begin) >= today() && !nfeId && !nfceId;
  });
  await eachAlone(context, coming, (order) => {
    if (withKitsOfToday(context, order) !== order)
      changeOrder(context, order.id!, (stored) => withKitsOfToday(context, stored), { right: null });
  });
}

followRecords((store, { typeName }, { org, id, before }) => {
  if (!before || (typeName !== ProdutoSchema.typeName && typeName !== ServicoSchema.typeName)) return;
  const partsIn = ({ composicao }: ProdutoJson | ServicoJson) =>
    JSON.stringify(composicao?.map(({ itemId, quantidade }) => [itemId, quantidade]) ?? []);
  if (partsIn(before) === partsIn(store.get(typeName, org, id)!.data)) return;
  // Each night does the same for what a stop has interrupted, and for companies that share the register.
  store.afterwards(() => void apart(() => followKits(new Context(store, { orgId: org }))).catch(console.error));
});

/** Links the cycle to the next one. */
function leadTo(context: Context, id: string, made: PedidoJson): void {
  const { id: madeId, numero, createdAt: data, valorTotal: valor, situacao } = made;
  const link = { recurrenceCreatedId: madeId, recurrenceCreatedNumber: String(numero) };
  const entry = { id: madeId, pedidoId: madeId, numero, data, valor, situacao };
  changeOrder(
    context,
    id,
    (stored) => {
      const contract: ContractJson = { ...stored.contract, status: "CONTRACT_STATUS_ACTIVE", ...link };
      const recorrencias = [...(stored.recorrencias ?? []), entry];
      const text = `Renovado: ${documentLabel(made)}`;
      return withEvent(context, { ...stored, contract, recorrencias }, "PEDIDO_EVENT_TYPE_CONVERTED", text);
    },
    { right: null },
  );
}

/** Discount and surcharge of the next cycle, where those of this one were for it alone. */
function lastingAmounts({ acrescimoValor = 0, contract = {} }: PedidoJson): PedidoJson {
  const { descontoPermanente = 0, acrescimoPermanente = 0 } = contract;
  const isSame = acrescimoPermanente && acrescimoPermanente === acrescimoValor;
  return {
    descontoValor: descontoPermanente,
    // A percentage goes on as one.
    ...(!isSame && { acrescimoValor: acrescimoPermanente, acrescimoPercentual: 0, acrescimoFixo: true }),
  };
}

/** Whether the next cycle has the register's prices by itself. Readjusted ones stay, and begin, unless the user chooses those of the register. */
function followsRegister(context: Context, order: PedidoJson): boolean {
  const { readjustmentApplied, renewalNumber = 0 } = order.contract ?? {};
  const isUsual = salesSettings(context).contractSettings?.renewPricingMode === "CONTRACT_RENEW_PRICING_CURRENT";
  if (!isUsual || readjustmentApplied) return false;
  const { rises = [] } = order.tipo === CONTRACT ? contractOf(context, order).facts : {};
  return !rises.some(({ cycle }) => cycle === renewalNumber + 1);
}

/** The next cycle: the existing one, or a new one. The caller checks the permission before. */
export function renew(context: Context, id: string, { useCurrentPrices }: Renewal = {}): PedidoJson {
  return context.transaction(() => {
    const order = orders(context).get(id);
    const { contract = {} } = order;
    if (!renewedTypes().includes(order.tipo ?? "")) throw invalid(`${documentLabel(order)} não é um contrato.`);
    const known = contract.recurrenceCreatedId && orders(context).find(contract.recurrenceCreatedId);
    if (known) return known;
    const heir = order.tipo === CONTRACT && takenOver(context, order).get(id);
    if (heir) return heir;
    demandRenewable(order);

    const byCatalogue = useCurrentPrices ?? followsRegister(context, order);
    const { source, terms } = nextOf(context, order);
    const copy = copyOf(context, soldNow(context, source), byCatalogue, { goesOn: true });
    // Those of other documents are for one cycle, unless the user chooses its values.
    const keepsDiscounts = order.tipo === CONTRACT || useCurrentPrices === false;
    const isOnce = !keepsDiscounts || contract.adjustmentsThisCycleOnly;
    let next: PedidoJson = {
      ...copy,
      pessoa: customerNow(context, copy.pessoa),
      ...(isOnce && lastingAmounts(keepsDiscounts ? order : {})),
      ...(!keepsDiscounts && {
        servicos: copy.servicos?.map((line) => ({ ...line, descontoValor: 0, acrescimoValor: 0 })),
      }),
      produtos: goesOn(copy, source),
      // Each month's medicine needs a prescription of its own.
      farmacia: undefined,
      // Goods of a cycle that is made, and perhaps paid, ahead lie here until it begins.
      ...(copy.produtos?.some((line) => !isLent(line)) && isAhead(terms) && { previsaoEntrega: terms.previousDueDate }),
      origem: "contrato",
      origemId: id,
      contract: comingTerms(order, terms),
    };
    for (const prepare of preparations) next = prepare(context, next, order, byCatalogue);
    const made = continuedDocument(context, next, source, { keepsPrices: !byCatalogue, keepsDiscounts });
    leadTo(context, id, made);
    continueExample(context, id, made.id!);
    return made;
  });
}
