/*
 * Holds the contract side of orders: list filters and columns, the model of a new contract, and
 * the calls that act on one. ContractService extends the order service and fixes the type to
 * CONTRACT, so its lists and lookups ask for contract cycles alone. Most methods act on
 * this.record, the cycle that is open, so it must be loaded before they are called. Some answers
 * go through take, others are handed straight to the caller. Dates of a new contract come from
 * firstCycle, and the wording of badges from contractRules.
 */
import { ReadjustmentPlanService as planCalls } from "#schema/readjustmentplan/readjustmentplan_calls.js";
import { CustodiaService as custodyCalls } from "#schema/custodia/custodia_calls.js";
import type { ContractJson, ContractServicesChangeJson, RecurrenceTypeJson } from "#schema/pedido/contract_pb.js";
import type { PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { ListPedidoRequestJson, SettleContractBalanceResponseJson } from "#schema/pedido/service_pb.js";
import { PedidoService as calls } from "#schema/pedido/service_calls.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { MONTHS } from "@/core/format/calendar";
import { formatDatetime, keptBound } from "@/core/format/dates";
import { escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { newUuid } from "@/core/services/records";
import { dayOf, startOf, today } from "@/core/money/days";
import type { DeleteWarning, FindFilter, GridColumn, ListParams } from "@/core/services/BaseService";
import { OnceKeys } from "@/core/services/once";
import { useAppStore } from "@/core/stores/app";
import { documentFields } from "@/modules/orders/shared/fields";
import { isLent } from "@/modules/orders/shared/lent";
import { orderColumns } from "@/modules/orders/shared/orderLists";
import { PedidoService } from "@/modules/orders/shared/PedidoService";
import { CONTRACT, firstCycle, isHalted } from "./cycles";
import {
  contractPaymentBadge,
  contractStates,
  recurrenceLabel,
  tipoContratoOpcoes,
  tipoRecorrenciaOpcoes,
} from "./contractRules";

export { contractPaymentBadge, nextRecurrenceDate, tipoContratoOpcoes, tipoRecorrenciaOpcoes } from "./contractRules";

const person = (name: string, label: string, type: string): FindFilter => ({
  name,
  type: "lookup",
  label,
  tela: "Person",
  lookupFieldName: "name",
  width: 200,
  lookupFilter: { type },
});
const date = (name: string, label: string): FindFilter => ({ name, type: "date", label, extraFilter: true });
const amount = (name: string, label: string): FindFilter => ({ name, type: "currency", label, extraFilter: true });

export function getFiltersContract(): FindFilter[] {
  return [
    { name: "main", type: "textbox", label: "Busca por Número, Nome ou Cpf/Cnpj do cliente", width: 400 },
    {
      name: "status",
      type: "combobox",
      label: "Situação",
      default: "",
      pin: true,
      options: [
        { text: "Todos", value: "" },
        { text: "Pendente", value: "PENDENTE" },
        { text: "Fechado", value: "FECHADO" },
        { text: "Cancelado", value: "CANCELADO" },
      ],
    },
    person("personId", "Cliente", "customer"),
    person("sellerId", "Vendedor", "salesman"),
    { name: "contractNumber", type: "textbox", label: "Número Contrato" },
    {
      name: "recurrenceType",
      type: "combobox",
      label: "Tipo Recorrência",
      options: [{ text: "Todos", value: "" }, ...tipoRecorrenciaOpcoes],
    },
    {
      name: "contractType",
      type: "combobox",
      label: "Tipo de Contrato",
      options: [{ text: "Todos", value: "" }, ...tipoContratoOpcoes],
    },
    { name: "recurrenceIncrement", type: "number", label: "Intervalo" },
    date("recurrenceDateGte", "Vencimento (A partir) "),
    date("recurrenceDateLte", "Vencimento (Até) "),
    date("createdAtGte", "Emissão (A partir) "),
    date("createdAtLte", "Emissão (Até) "),
    date("closeDateGte", "Fechamento (A partir) "),
    date("closeDateLte", "Fechamento (Até) "),
    amount("totalGte", "Valor Total (A partir) "),
    amount("totalLte", "Valor Total (Até) "),
  ];
}

/**
 * Filters that go into the request under their own name and unchanged. Dates are not here because
 * they need converting first.
 */
const requestMembers = [
  "contractNumber",
  "sellerId",
  "personId",
  "recurrenceType",
  "recurrenceIncrement",
  "contractType",
  "ids",
  "totalGte",
  "totalLte",
] as const;
/**
 * The ending of each name matters: buildListRequest reads "Gte" as the start of a range and takes
 * the rest as its end.
 */
const bounds = [
  "createdAtGte",
  "createdAtLte",
  "recurrenceDateGte",
  "recurrenceDateLte",
  "closeDateGte",
  "closeDateLte",
] as const;

/**
 * Passes the text on as it is, without escaping. A callback that puts words from an order into the
 * cell has to escape them itself.
 */
const drawn = (html: (order: PedidoJson) => string): Pick<GridColumn, "cellTemplate"> => ({
  cellTemplate: (_cell, { data }) => html(data),
});

/** The state of the contract where it is no longer running, else that of the payment. */
function contractBadge(order: PedidoJson): string {
  // A missing status counts as active. contractStates has no entry for active, so such a contract
  // falls through to the payment badge; a suspended one stops here and shows its state even when a
  // payment is late. A cancelled cycle of an active contract gets an empty cell, since it has no
  // payment badge.
  const state = contractStates[order.contract?.status ?? "CONTRACT_STATUS_ACTIVE"];
  if (state) return statusBadgeHtml(state.text, state.kind);
  const badge = contractPaymentBadge(order);
  return badge ? `<span title="${escapeHtml(badge.detail)}">${statusBadgeHtml(badge.label, badge.type)}</span>` : "";
}

function contractColumns(): GridColumn[] {
  // Columns of the general order list by name, so that the contract list can reuse them and change
  // only width, visibility or sorting.
  const known = new Map(orderColumns(CONTRACT).map((column) => [column.name, column]));
  // Columns that exist for contracts only; on an equal name they win over the order columns. The
  // readjustment month is read from the start date: "2024-03-15" gives "03", which is index 2 of
  // MONTHS.
  const own: Record<string, GridColumn> = {
    contractStatus: {
      name: "contractStatus",
      caption: "Contrato",
      width: 246,
      allowSorting: false,
      ...drawn(contractBadge),
    },
    "contract.startDate": {
      name: "contract.startDate",
      caption: "Contrato desde",
      type: "date",
      width: 120,
      visible: false,
    },
    "contract.recurrenceType": {
      name: "contract.recurrenceType",
      caption: "Recorrência",
      width: 92,
      ...drawn(({ contract }) => escapeHtml(recurrenceLabel(contract?.recurrenceType, contract?.recurrenceIncrement))),
    },
    mesReajuste: {
      name: "mesReajuste",
      caption: "Mês de reajuste",
      width: 118,
      allowSorting: false,
      visible: false,
      ...drawn(({ contract }) =>
        contract?.startDate ? MONTHS[Number(dayOf(contract.startDate).slice(5, 7)) - 1]! : "",
      ),
    },
    contato: {
      name: "contato",
      caption: "Contato",
      width: 170,
      allowSorting: false,
      visible: false,
      ...drawn(({ pessoa }) => escapeHtml([pessoa?.telefone, pessoa?.email].filter(Boolean).join(" · "))),
    },
    endereco: {
      name: "endereco",
      caption: "Endereço",
      width: 200,
      allowSorting: false,
      visible: false,
      ...drawn(({ pessoa }) =>
        escapeHtml([pessoa?.endEndereco, pessoa?.endNumero, pessoa?.endCidade].filter(Boolean).join(", ")),
      ),
    },
    nf: {
      name: "nf",
      caption: "NF",
      width: 90,
      allowSorting: false,
      visible: false,
      ...drawn((order) =>
        escapeHtml(
          [order.nfeNumero, order.nfceNumero, order.dfe?.nfse?.numero || order.nfseNumero].filter(Boolean).join(", "),
        ),
      ),
    },
  };
  // Sets the order of the columns from left to right. A name found neither in own nor among the
  // order columns is dropped without an error.
  const names = [
    "situacao",
    "contractStatus",
    "contract.startDate",
    "createdAt",
    "numero",
    "contract.number",
    "pessoa.nome",
    "contract.recurrenceType",
    "mesReajuste",
    "contato",
    "endereco",
    "vendedor.nome",
    "servicos",
    "valorTotal",
    "pagamentos",
    "nf",
  ];
  // The stored date is the first day that is no longer covered, so one day (86,400,000 ms) is
  // taken off for display: a recurrenceDueDate of 10 June shows as 09/06. The column is built
  // apart from the others because it starts from the field definition in documentFields.
  const [recurs] = gridColumns(documentFields, {
    "contract.recurrenceDueDate": {
      width: 96,
      caption: "Cobertura até",
      ...drawn(({ contract }) =>
        contract?.recurrenceDueDate
          ? formatDatetime(new Date(Date.parse(contract.recurrenceDueDate) - 86_400_000), "DD/MM/YYYY")
          : "",
      ),
    },
  });
  // Present in the grid but switched off at first.
  const hidden = new Set(["createdAt", "vendedor.nome"]);
  // flatMap lets one name yield no column, one or two. The coverage column has no name in the list
  // above: it comes in right behind "servicos" and would vanish if that entry were removed.
  return names.flatMap((name) => {
    const column = own[name] ?? known.get(name);
    if (!column) return [];
    if (name === "contract.number") return [{ ...column, width: 90 }];
    if (name === "pessoa.nome") return [{ ...column, minWidth: 140, onCard: "title" }];
    return name === "servicos"
      ? [{ ...column, width: 106, allowSorting: false }, recurs!]
      : [hidden.has(name) ? { ...column, visible: false } : column];
  });
}

/** What is lent comes back by a custody, and nothing tells of it once its contract is gone. */
const lentWarning = (orders: readonly PedidoJson[]): string => {
  // Gathers the lent lines of all given orders. Up to three are named, and a fourth adds only an
  // ellipsis; with none the text is empty, which callers take as no warning.
  const lent = orders.flatMap(({ produtos = [] }) => produtos.filter(isLent));
  if (!lent.length) return "";
  return `Há equipamento em comodato ou locação (${lent
    .map(({ nome }) => nome)
    .slice(0, 3)
    .join(", ")}${lent.length > 3 ? "…" : ""}): confira antes a custódia dele.`;
};

/** A month that somebody deletes to leave it out is made and charged anew in the next night, since its contract goes on. */
const comesAgain = ({ situacao, contract = {} }: PedidoJson): boolean =>
  situacao === "PENDENTE" && Boolean(contract.renewalNumber) && !contract.recurrenceCreatedId && !isHalted(contract);
/**
 * Added to the delete warning when at least one chosen cycle meets comesAgain: pending, with a
 * renewal number, no following cycle created yet and the contract not halted. A cycle whose
 * renewal number is missing or 0 does not count.
 */
const COMES_AGAIN =
  'O contrato continua, e este ciclo é gerado de novo. Para pular o mês, escolha "Cancelar este ciclo" no contrato.';

/** Contracts: each record is one cycle. */
export class ContractService extends PedidoService {
  coberturaLabel = "Cobertura até";
  coberturaAteVespera = true;
  tipoRecorrenciaOpcoes = tipoRecorrenciaOpcoes;
  tipoContratoOpcoes = tipoContratoOpcoes;
  override keepAdditionalFiltersVisible = true;
  /**
   * Shared by the balance, custody and note calls. The first part of each key names the action,
   * which keeps two actions on the same id apart.
   */
  private readonly keys = new OnceKeys();

  constructor() {
    super(CONTRACT);
    this.findGridColumns = contractColumns();
    this.findFilters = getFiltersContract();
    // The cast names just the two members of the product lines that are set below.
    const lines = this.produtosSchema as unknown as {
      findGridColumns?: GridColumn[];
      deleteWarning?: (rows: object[]) => string;
    };
    // Makes a new array instead of pushing, so the list that was there before is not altered.
    lines.findGridColumns = [
      ...(lines.findGridColumns ?? []),
      { name: "comodato", caption: "Comodato", type: "checkbox", width: 90 },
      // Something extra in one month's box comes and is charged every month without it.
      { name: "thisCycleOnly", caption: "Só neste ciclo", type: "boolean", width: 112 },
    ];
    // The rows are wrapped as the products of a single order, so that lentWarning serves single
    // lines as well as whole orders. It names them from the lines alone, without asking the
    // server.
    lines.deleteWarning = (rows) => lentWarning([{ produtos: rows }]);
  }

  /**
   * Joins two independent warnings: equipment that is still out, and a cycle that will be
   * generated again. If neither applies the answer is an empty string.
   */
  override deleteWarning = async (orders: PedidoJson[]): Promise<DeleteWarning> => {
    const lent = await this.lentIn(orders);
    const text = [lent, orders.some(comesAgain) && COMES_AGAIN].filter(Boolean).join(" ");
    // The link can search for one number only, so the first order's contract is used even when
    // several are deleted. The default keeps an empty selection from failing here.
    const [{ contract } = {} as PedidoJson] = orders;
    // The link to the custodies is offered only when something is lent and the user may consult
    // them; otherwise the same text comes back plain.
    return lent && useAppStore().hasPermission("estoque.custodia.consulta")
      ? { text, look: "Ver custódias", to: `/custodias?busca=${encodeURIComponent(contract?.number ?? "")}` }
      : text;
  };

  private async lentIn(orders: PedidoJson[]): Promise<string> {
    // Only orders with a lent line are asked about, which spares a call for each of the others.
    const lent = orders.filter(({ produtos = [] }) => produtos.some(isLent));
    try {
      // The await has to stay inside the try: returning the bare promise would let a failed call
      // slip past the catch. One failure is enough to drop all serial numbers and fall back to the
      // names.
      return (await Promise.all(lent.map((order) => this.piecesOut(order)))).filter(Boolean).join(" ");
    } catch {
      // Serial numbers could not be loaded: name what was lent from the order's lines.
      return lentWarning(orders);
    }
  }

  /** What the contract has lent and not got back, by its serial numbers where there are any. */
  async piecesOut(order: PedidoJson): Promise<string> {
    const { temAtivoEmUso, serialNumbers = [] } = await this.call(
      custodyCalls.contratoTemAtivoEmUso,
      { contratoId: order.id },
      { skipDedup: true },
    );
    // The custody's answer outweighs the order lines: a lent product that has already come back
    // gives no warning, though its line still says it was lent.
    if (!temAtivoEmUso) return "";
    return serialNumbers.length
      ? `Equipamento ainda com o cliente: ${serialNumbers.join(", ")}. Confira a custódia dele.`
      : lentWarning([order]);
  }

  override getFiltersContract(): FindFilter[] {
    return getFiltersContract();
  }

  /**
   * The fields come after the spread and so replace those of the parent's form instead of adding
   * to them.
   */
  override getFormConfig() {
    const fields = [
      { name: "contract.number", caption: "Número do Contrato", type: "text", required: true, maxLength: 50 },
      {
        name: "contract.recurrenceType",
        caption: "Tipo de Recorrência",
        type: "select",
        required: true,
        options: tipoRecorrenciaOpcoes,
      },
      { name: "contract.recurrenceIncrement", caption: "Intervalo", type: "number", required: true, min: 1 },
      { name: "contract.dueDate", caption: "Data de Vencimento", type: "date", required: true },
      { name: "contract.recurrenceCreatedId", caption: "Recorrência Criada", type: "checkbox", readOnly: true },
    ];
    return { ...super.getFormConfig(), fields };
  }

  /**
   * Starts a prepaid monthly contract today, with firstCycle working out the cycle from these
   * terms. The spread comes first, so the contract values win over the general order defaults, and
   * each model gets its own origemId.
   */
  override getModel(): PedidoJson {
    const contract: ContractJson = {
      type: "CONTRACT_TYPE_PRE_PAID",
      recurrenceType: "MONTHLY",
      recurrenceIncrement: 1,
      startDate: startOf(today()),
      readjustment: { planId: "", planName: "" },
    };
    return { ...super.getModel(), billing: { history: [] }, origemId: newUuid(), contract: firstCycle({ contract }) };
  }

  /** The dates of a contract that is being made follow its terms; a due date that somebody has typed stays. */
  proposeDates({ startDate, keepsDue = false }: { startDate?: string; keepsDue?: boolean } = {}): void {
    const { contract = {} } = this.record;
    // Left undefined unless the caller wants to keep it, so that firstCycle is not handed the old
    // due date.
    const dueDate = keepsDue ? contract.dueDate : undefined;
    // The contract is replaced by a new object: what firstCycle returns wins, and other members
    // such as the number stay. recurrenceDueDate is cleared on the way in because the old coverage
    // belongs to the old terms. Without a startDate argument the present one is kept.
    this.record.contract = {
      ...contract,
      ...firstCycle({
        contract: { ...contract, ...(startDate && { startDate }), recurrenceDueDate: undefined, dueDate },
      }),
    };
  }

  /**
   * Translates the values of the filter bar into the list request. Empty ones are left out, and
   * since the test is for truthiness, a totalGte of 0 is not sent as a member either.
   */
  override buildListRequest(params: ListParams): ListPedidoRequestJson {
    const request: Record<string, unknown> = { types: [CONTRACT] };
    if (params.status) request.status = [String(params.status)];
    for (const name of requestMembers) if (params[name]) request[name] = params[name];
    for (const name of bounds) {
      // "createdAtGte" is read as the start of a range and "createdAtLte" as its end. A bound for
      // which keptBound answers nothing is skipped.
      const bound = keptBound(params[name], name.endsWith("Gte") ? "from" : "to");
      if (bound) request[name] = bound;
    }
    // The ids already travel as a member of the request, so they are taken out here. Everything
    // else goes along as the general filter, including the search text "main", which has no member
    // of its own.
    const { ids: _1, ...filter } = params;
    return { ...request, filter } as ListPedidoRequestJson;
  }

  override async crudList(params: ListParams = {}): Promise<PedidoJson[]> {
    try {
      return (await this.call(calls.list, this.buildListRequest(params))).pedidoList ?? [];
    } catch (failure) {
      // Logged and thrown on, so that the caller can tell a failed list from an empty one.
      console.error("Erro ao listar contratos:", failure);
      throw failure;
    }
  }

  /** All cycles of the open contract, the first one first. */
  async cycles({ id = "", contract } = this.record): Promise<PedidoJson[]> {
    // Cycles are found by the id of their first one. A record without a firstId is taken as the
    // first itself, so its own id is used; the || also covers an empty string. The request asks
    // for 500 cycles at most, and numero settles the order between equal renewal numbers.
    const filter = {
      limit: 500,
      conditions: [
        { fieldName: "contract.firstId", value: contract?.firstId || id },
        { fieldName: "recurrenceView", value: "all" },
      ],
      orderBy: [{ fieldName: "contract.renewalNumber" }, { fieldName: "numero" }],
    };
    return (await this.call(calls.list, { types: [CONTRACT], filter })).pedidoList ?? [];
  }

  /** Until when the customer has paid under this number, or under any. */
  async findLastDueDateForPerson(personId = "", contractNumber = ""): Promise<Date | null> {
    // Without a customer there is nothing to search for, and the person condition would hold an
    // empty id.
    if (!personId) return null;
    const conditions = [
      { fieldName: "pessoa.id", value: personId },
      { fieldName: "situacao", value: "CANCELADO", not: true },
      { fieldName: "contract.recurrenceDueDate", operator: "NOT_NULL" as const },
      { fieldName: "recurrenceView", value: "all" },
      ...(contractNumber ? [{ fieldName: "contract.number", value: contractNumber }] : []),
    ];
    // Sorted from the latest date down and limited to one, so the single record that comes back
    // holds the furthest coverage. Cancelled cycles and those without a date are already excluded
    // by the conditions.
    const filter = {
      limit: 1,
      conditions,
      orderBy: [{ fieldName: "contract.recurrenceDueDate", direction: "DESC" as const }],
    };
    const { pedidoList = [] } = await this.call(calls.list, { types: [CONTRACT], filter });
    // With no record the text is empty, which makes an invalid date; its time is NaN, and the
    // answer becomes null.
    const found = new Date(pedidoList[0]?.contract?.recurrenceDueDate ?? "");
    return Number.isNaN(found.getTime()) ? null : found;
  }

  /** A contract that is taken up again under its number begins where the paid days end. */
  override async setPessoa(chosen: PersonJson): Promise<void> {
    const number = this.record.contract?.number?.trim();
    // Only a contract that is not saved yet and already has a number is looked up; a saved one
    // keeps its dates when the customer changes. A failed lookup is logged and yields undefined,
    // so the customer can still be chosen.
    if (!this.record.id && number) {
      const last = await this.findLastDueDateForPerson(chosen.id, number).catch(
        (failure: unknown) => void console.error("Erro ao buscar último vencimento do cliente:", failure),
      );
      // Dates move only when the paid days reach beyond today. If today is 10 May and coverage
      // ends on 20 May, the new start is 20 May; if it ended on 2 May, the proposed dates stay.
      // keepsDue is not passed, so a typed due date is worked out anew here.
      if (last && dayOf(last) > today()) this.proposeDates({ startDate: startOf(dayOf(last)) });
    }
    await super.setPessoa(chosen);
  }

  async adjustDueDate(dueDate: string | Date): Promise<PedidoJson> {
    const { id = "" } = this.record;
    // Cut to the start of its day, so a time of day in the given value does not reach the server.
    const request = { id, dueDate: startOf(dayOf(dueDate)) };
    return (await this.call(calls.adjustDueDate, request)).pedido!;
  }

  /** A credit is paid back, or a claim is collected, by an account of its own. Also answers what became of the customer's others, in words. */
  async settleBalance(): Promise<SettleContractBalanceResponseJson> {
    const { id = "", contract } = this.record;
    // The balance is part of the key: a repeated request for the same amount uses the same parts,
    // while a balance that has changed since makes a different key.
    const once = this.keys.of("balance", id, String(contract?.balance));
    const answer = await this.call(calls.settleContractBalance, { id }, { once });
    // The other members of the answer are kept, and only the order is replaced by what take
    // returns.
    return { ...answer, pedido: this.take(answer.pedido!) };
  }

  /** With `preview` it only answers the new amounts. `seen` is the state that the user has before him. */
  async changeServices(
    seen: ContractServicesChangeJson,
    services: PedidoServicoJson[],
    preview: boolean,
    recurrenceType = "",
    recurrenceIncrement = 1,
  ) {
    // An empty recurrenceType is left out of the request, whereas the increment is always sent and
    // raised to at least 1, so 0 or -2 becomes 1. The answer goes back as it is and the open
    // record is not touched here, in a preview or otherwise.
    const { id = "" } = this.record;
    const request = {
      id,
      seen,
      services,
      preview,
      ...(recurrenceType && { recurrenceType: recurrenceType as RecurrenceTypeJson }),
      recurrenceIncrement: Math.max(1, recurrenceIncrement),
    };
    return this.call(calls.changeContractServices, request, { skipDedup: true });
  }

  override async clonaPedido({ useCurrentPrices = false }: { useCurrentPrices?: boolean } = {}) {
    return this.call(calls.clone, { id: this.record.id, useCurrentPrices }, { skipDedup: true });
  }

  /**
   * Acts on the open cycle and passes the returned order through take, unlike adjustDueDate, which
   * hands it straight to the caller.
   */
  async changeStatus(status: NonNullable<ContractJson["status"]>, reason: string): Promise<PedidoJson> {
    return this.take((await this.call(calls.changeContractStatus, { id: this.record.id, status, reason })).pedido!);
  }

  async regerarCustodia(contratoId: string) {
    return this.call(
      custodyCalls.createCustodiaFromContrato,
      { contratoId },
      { once: this.keys.of("custody", contratoId) },
    );
  }

  /**
   * Has its own key, so issuing the note for a contract is not confused with creating its custody.
   */
  geraNotaRemessa(contratoId: string) {
    return this.call(custodyCalls.emitirNfRemessa, { contratoId }, { once: this.keys.of("custodyNote", contratoId) });
  }

  /** The plan that new contracts follow, or nothing. */
  async defaultPlan(): Promise<{ id: string; name: string } | undefined> {
    // An answer without a plan, or with a plan that has no id, counts as no default.
    const { id, name = "" } = (await this.call(planCalls.getDefault, {})).readjustmentPlan ?? {};
    return id ? { id, name } : undefined;
  }
}
