/*
 * Turns the filters of the movement screen into requests, saves movements and transfers, and
 * remembers the account listed last. A list goes through `readFilter`, the default day and
 * `listRequest`; `getResumo` takes the same way, so its totals follow the same filter. Saving goes
 * through `prepare` and `store`, which puts the server's answer in place of the held record. The
 * remembered account lives in localStorage and becomes the starting account filter of the next
 * service constructed.
 */
import { moneySum } from "@/core/crud/summary";
import { MovimentoCaixaService as calls } from "#schema/movimentocaixa/movimento_caixa_calls.js";
import type {
  GetSaldoMovimentoCaixaResponseJson,
  ListMovimentoCaixaRequestJson,
  MovimentoCaixaJson,
  ResumoMovimentoCaixaResponseJson,
  TransferenciaCaixaResponseJson,
  TransferenciaItemJson,
} from "#schema/movimentocaixa/movimento_caixa_pb.js";
import type { FilterJson } from "#schema/metadata/filter_pb.js";
import type { ResponseJson } from "#schema/report/report_pb.js";
import type { FindView } from "@/core/crud/service";
import { gridColumns } from "@/core/fields/columns";
import { type Fields, OF } from "@/core/fields/fields";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { FindFilter, ListParams } from "@/core/services/BaseService";
import { errorRecord } from "@/core/services/errors";
import type { OnceKey } from "@/core/services/once";
import { accountName, accountToRemember, allDays, garanteDataHoje, type MovementFilter } from "./movementList";

/**
 * `satisfies` checks the names against the message and still keeps the exact keys in the type.
 */
export const movementFields = {
  [OF]: "movimentocaixa.MovimentoCaixa",
  createdAt: { caption: "Data/Hora", type: "datetime" },
  userName: { caption: "Usuário" },
  descricao: { caption: "Descrição" },
  planoContaNome: { caption: "Plano Conta" },
  tipoPagamento: { caption: "Tipo/Forma Pagamento" },
  valor: { caption: "Valor", type: "currency" },
  saldo: { caption: "Saldo", type: "currency" },
  docNumber: { caption: "Documento" },
  obs: { caption: "Observações" },
} satisfies Fields<MovimentoCaixaJson>;

/**
 * `||` makes an empty stored value fall back too. On a device that has stored nothing, id and name
 * are both "VENDAS".
 */
const stored = (key: string) => localStorage.getItem(key) || "VENDAS";
/** The account whose movements this device listed last. */
export const lastAccount = () => ({ id: stored("ultimoCaixaId"), nome: stored("ultimoCaixaNome") });

/**
 * Holds either several `itens` or a single `valor` with its `tipoPagamento`; `salvarTransferencia`
 * sends only one of the two kinds.
 */
export interface TransferRequest {
  caixaOrigemId?: string;
  caixaDestinoId?: string;
  itens?: TransferenciaItemJson[];
  valor?: number;
  tipoPagamento?: string;
}

/**
 * The fields that come before `tipoPagamento` in a new record; `further` holds those after it.
 */
const members = [
  "createdAt",
  "updatedAt",
  "competence",
  "userId",
  "descricao",
  "pessoaId",
  "userName",
  "pessoaNome",
  "planoContaNome",
  "planoContaId",
  "centroCustoId",
  "centroCustoNome",
];
/**
 * Spread after `tipoPagamento` in `getModel`, so adding that name here would put null over its
 * default.
 */
const further = [
  "formaPagamentoId",
  "formaPagamentoNome",
  "caixaNome",
  "caixa",
  "walletNome",
  "walletId",
  "caixaTipoMoeda",
  "tipoMoeda",
  "valor",
  "operacao",
  "saldo",
  "obs",
  "source",
  "sourceId",
  "reverseReason",
  "dataHoraInicial",
  "dataHoraFinal",
  "code",
  "docNumber",
];
/**
 * `nothing(["obs", "code"])` gives `{ obs: null, code: null }`.
 */
const nothing = (names: string[]) => Object.fromEntries(names.map((name) => [name, null]));

/** Movements of cash and bank accounts, and the settings of their screen. */
export class MovimentoCaixaService extends BaseCrudService<MovimentoCaixaJson> {
  override keepAdditionalFiltersVisible = true;
  defaultFindViewMode = "list";
  summaryItems = [moneySum("valor", "caixaTipoMoeda")];
  onFilterConditions = allDays;
  tipoOperacoes = [
    { value: "c", text: "Crédito" },
    { value: "d", text: "Débito" },
  ];

  constructor() {
    // These values are built before `super`, which works because they don't touch `this`. The
    // class fields above get their values only when `super` returns.
    const account = lastAccount();
    const findFilters: FindFilter[] = [
      { name: "main", type: "textbox", label: "Buscar por descrição ou cliente", width: 400 },
      {
        name: "caixa",
        type: "lookup",
        tela: "Caixa",
        lookupFieldName: "nome",
        campoFiltro: "caixa",
        label: "Caixa",
        pin: true,
        readonly: true,
        value: account.nome,
        lookupValueId: account.id,
      },
      { name: "createdAt", type: "date", label: "Dia", pin: true, isDay: true, value: "today" },
    ];
    const findViewModes: (string | FindView)[] = [
      "list",
      { id: "report", icon: "ri-file-list-3-line", hint: "Relatório" },
      { id: "dashboard", icon: "ri-pie-chart-line", hint: "Dashboard" },
    ];
    super({
      calls,
      entityKey: "movimentoCaixa",
      fields: movementFields,
      findFilters,
      findViewModes,
      findGridColumns: gridColumns(movementFields, {
        createdAt: { width: 155 },
        userName: { width: 120 },
        descricao: { width: "*", minWidth: 200, openRecordLink: true },
        planoContaNome: { width: 140 },
        tipoPagamento: { width: 180 },
        valor: { width: 115 },
        saldo: { width: 120 },
      }),
    });
    this.setRecord();
  }

  override getModel(): MovimentoCaixaJson {
    return {
      id: null,
      ...nothing(members),
      tipoPagamento: "DINHEIRO",
      ...nothing(further),
    } as unknown as MovimentoCaixaJson;
  }

  /**
   * Without a filter the request is empty. Otherwise the account becomes a condition ahead of the
   * given ones: `{ caixaId: "7", limit: 50 }` turns into a filter with limit 50 and the condition
   * caixa EQUALS "7".
   */
  private listRequest(filter: MovementFilter | undefined): ListMovimentoCaixaRequestJson {
    if (!filter) return {};
    // Takes out the three keys that don't belong in the message's filter. The account's name is
    // still read from `filter` further down.
    const { caixa: _name, caixaId, ids, ...own } = filter;
    const conditions = own.conditions ?? [];
    // A condition on the account that the user set wins; adding `caixaId` as well would ask for
    // two accounts at once.
    const isNamed = conditions.some(({ fieldName }) => fieldName === "caixa");
    const account =
      caixaId && !isNamed
        ? [{ fieldName: "caixa", operator: "EQUALS" as const, value: caixaId, lookupValue: filter.caixa }]
        : [];
    // Spreading undefined or 0 adds nothing, so `ids` is sent only when it has entries.
    return {
      filter: { ...own, conditions: [...account, ...conditions] },
      caixaNome: accountName(filter),
      ...(ids?.length && { ids }),
    };
  }

  override async crudList(params?: ListParams): Promise<MovimentoCaixaJson[]> {
    const given = params && readFilter(params);
    // Without ids the list shows today; a movement asked for by its id may be of another day.
    const filter = given?.ids?.length ? given : garanteDataHoje(given);
    // Remembered before the call, so the choice stays even when the list fails to load.
    const account = accountToRemember(filter);
    if (account) {
      localStorage.setItem("ultimoCaixaNome", account.nome);
      localStorage.setItem("ultimoCaixaId", account.id);
    }
    return (await this.call(calls.list, this.listRequest(filter))).movimentoCaixaList ?? [];
  }

  /**
   * Changes the held record itself and returns that same object, not a copy. The account's
   * currency goes first: with `caixaTipoMoeda` "USD" and `tipoMoeda` "BRL" the movement is sent as
   * "USD".
   */
  private prepare(): MovimentoCaixaJson {
    const { record } = this;
    record.tipoMoeda = record.caixaTipoMoeda || record.tipoMoeda || "";
    return record;
  }

  /**
   * Receives a request that is already under way, so only its outcome is handled here. A failure
   * is logged and thrown again for the caller, and the held record then stays as the user left it.
   */
  private async store(
    answer: Promise<{ movimentoCaixa?: MovimentoCaixaJson }>,
    failure: string,
  ): Promise<{ record: MovimentoCaixaJson }> {
    try {
      // An empty answer becomes `{}`, so it ends in the error below and not in a TypeError from
      // the destructuring.
      const { movimentoCaixa } = (await answer) ?? {};
      if (!movimentoCaixa) throw errorRecord("Resposta inválida do servidor");
      this.setRecord(movimentoCaixa);
      // Returns the record as the service now holds it, so the caller and the service go on with
      // the same one.
      return { record: this.record };
    } catch (error) {
      console.error(failure, error);
      throw error;
    }
  }

  override crudCreate() {
    return this.store(this.call(calls.create, { movimentoCaixa: this.prepare() }), "Erro ao criar MovimentoCaixa:");
  }

  override crudUpdate() {
    const movimentoCaixa = this.prepare();
    return this.store(
      this.call(calls.update, { id: movimentoCaixa.id, movimentoCaixa }),
      "Erro ao atualizar MovimentoCaixa:",
    );
  }

  /**
   * Setting `ids` to undefined makes `readFilter` drop them, so the summary covers the filter and
   * not single movements. Without ids the default of today applies here, even where the list was
   * asked for by id.
   */
  getResumo(params: ListParams): Promise<ResumoMovimentoCaixaResponseJson> {
    return this.call(calls.resumo, {
      list: this.listRequest(garanteDataHoje(readFilter({ ...params, ids: undefined }))),
    });
  }

  async reportMovimentoCaixa(
    tipoRelatorio: string,
    caixaNome: string,
    createdAtGte: string,
    createdAtLte: string,
    caixaId?: string,
  ): Promise<ResponseJson | undefined> {
    // By its id, since the account may have another name by now.
    const filter = caixaId ? { conditions: [{ fieldName: "caixa", operator: "EQUALS" as const, value: caixaId }] } : {};
    // Errors are logged and passed on, while an answer without a document gives undefined.
    try {
      return (
        await this.call(calls.report, {
          listMovimentoCaixaRequest: { tipoRelatorio, caixaNome, createdAtGte, createdAtLte, filter },
        })
      ).response;
    } catch (error) {
      console.error("Erro ao gerar relatório:", error);
      throw error;
    }
  }

  async salvarTransferencia(transfer: TransferRequest, once?: OnceKey): Promise<TransferenciaCaixaResponseJson> {
    const { caixaOrigemId = "", caixaDestinoId = "", itens, valor = 0, tipoPagamento = "DINHEIRO" } = transfer;
    // A filled `itens` replaces the single amount. `{ valor: 50 }` sends 50 as "DINHEIRO"; `{
    // itens: [], valor: 50 }` does the same, because an empty list counts as none.
    const amounts = itens?.length ? { itens } : { valor, tipoPagamento };
    try {
      return await this.call(calls.transferencia, { caixaOrigemId, caixaDestinoId, ...amounts }, { once });
    } catch (error) {
      console.error("Erro ao salvar transferência:", error);
      throw error;
    }
  }

  /** The balance at the end of a day, of one till user or of the whole account. */
  getSaldo(caixaId: string, usuarioCaixaId: string, day: string): Promise<GetSaldoMovimentoCaixaResponseJson> {
    // Cuts a timestamp down to its day and takes noon local time, which keeps the date when it is
    // turned into UTC. At three hours behind UTC, "2026-12-31T23:10" becomes
    // "2026-12-31T15:00:00.000Z". A day that can't be parsed makes `toISOString` throw a
    // RangeError before any call is made.
    return this.call(calls.getSaldo, {
      caixaId,
      usuarioCaixaId,
      data: new Date(`${day.slice(0, 10)}T12:00:00`).toISOString(),
    });
  }

  async comprovante({ ids }: { ids: string[] }): Promise<unknown> {
    // Undefined when the answer holds no receipt.
    const { response } = await this.call(calls.comprovante, { ids });
    return response?.data;
  }
}

/** Picks the filter from the list's parameters. */
function readFilter({
  main,
  conditions,
  orConditions,
  orderBy,
  limit,
  page,
  ids,
  caixa,
  caixaId,
}: ListParams): MovementFilter {
  const filter = { main, conditions, orConditions, orderBy, limit, page, ids, caixa, caixaId };
  return Object.fromEntries(Object.entries(filter).filter(([, value]) => value !== undefined)) as FilterJson;
}
