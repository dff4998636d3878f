/*
 * Turns what the screens know about payables or receivables into requests to the server: listing,
 * saving, settling, charging, printing, importing and cancelling. The requests go through the
 * overridden `call`, which adds the kind of title where `stamped` says so and, for an update, how
 * far it reaches in a recurring row. The current title lives in `record`; payments work on that
 * same title through `pagamentosSchema` and merge the answered one back into it. Requests that
 * must not take effect twice carry a `once` key, kept here or handed in by the caller. Some of
 * them may stop for a question to the user, and the answer then goes out with the request.
 */
import { moneySum } from "@/core/crud/summary";
import type { Resource } from "#schema/permissions.ts";
import type { ContasJson, PagamentoJson } from "#schema/contas/contas_pb.js";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type {
  AlcanceJson,
  ExportRequestJson,
  ImportRequestJson,
  ImportResponseJson,
  ListContasRequestJson,
  MesclaContasRequestJson,
  SendPaymentLinkRequestJson,
  WhatsappWebEnvioJson,
} from "#schema/contas/operations_pb.js";
import { CobrancaService as chargeCalls, ContasService as calls } from "#schema/contas/service_calls.js";
import type { LeDocumentoIaRequestJson } from "#schema/contas/summaries_pb.js";
import type { Call } from "#schema/call.js";
import { answering } from "@/core/dialogs/answering";
import { gridColumns } from "@/core/fields/columns";
import { dayEdge, keptBound } from "@/core/format/dates";
import { dayOf, startOf } from "@/core/money/days";
import { addDays, daysBetween } from "@/core/money/dueDates";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { type AnyRecord, BaseService, type ListParams, type UpdateParams } from "@/core/services/BaseService";
import { type ErrorRecord, errorRecord, logged } from "@/core/services/errors";
import { OnceKey, OnceKeys } from "@/core/services/once";
import type { CallOptions } from "@/core/services/ServiceTransport";
import { getSelectedAiIntegrationId } from "@/modules/ai/shared/aiSelection";
import { billedAddress } from "@/modules/people/shared/billedAddress";
import { PersonService } from "@/modules/people/shared/PersonService";
import { isRecurring } from "./recurring";
import { titleFields } from "./fields";
import { titleKinds, type TitleKind } from "./kinds";
import { aboutAsMuch, likeliest, likeliestUnnamed } from "./sameBill";

/** Reading a file of a thousand titles takes its time. */
const IMPORT_TIMEOUT = 120_000;

/** The day on a bill may differ a little from that of the same one in a row of recurring ones. */
const NEAR_DAYS = 5;

/**
 * Something chosen by id, with its name for display. In filters and in joint settlements an entry
 * without an id counts as not chosen.
 */
interface Named {
  id?: string | null;
  nome?: string | null;
}

/**
 * `filtro` says which titles are meant and `alteracoes` what changes in them.
 * `executaAlteracaoConjunta` flattens the named entries into pairs of id and name and passes the
 * flags on unchanged.
 */
export interface JointChange {
  filtro: { ids?: string[]; pessoa?: Named; planoConta?: Named; centroCusto?: Named; semPlanoConta?: boolean };
  alteracoes: {
    planoConta?: Named;
    centroCusto?: Named;
    removerPlanoContas?: boolean;
    removerCentroCustos?: boolean;
    valor?: number | null;
    alterarTipoMoeda?: boolean;
    tipoMoeda?: string;
    baixaAutomatica?: boolean;
    naoBaixaAutomatica?: boolean;
    vencimento?: string | null;
  };
}

/**
 * A `valorParcial` that is neither null nor missing, even 0, makes this a partial payment on the
 * first id. Otherwise the ids are settled together in one request.
 */
export interface JointSettlement {
  filtro: { ids: string[] };
  faturamento: {
    formaPagamento?: Named;
    caixa?: Named | null;
    cartaCreditoId?: string;
    valorParcial?: number | null;
    /** Less than the sum of several titles. */
    valor?: number;
    /** The sum that the window showed. */
    divida?: number;
  };
}

/**
 * `Required` makes instalments and due date mandatory, so an agreement can't reach `mesclaContas`
 * half filled in.
 */
export type Renegotiation = Required<Pick<MesclaContasRequestJson, "parcelas" | "vencimento">> & {
  valor: number;
  divida: number;
};

/** A title as the dialog that sends charges lists it. */
export interface ChargeRow {
  id: string;
  numero: string;
  situacao?: string;
  descricao?: string;
  /**
   * The remaining debt, or the title's amount where the debt is missing or zero.
   */
  valorTotal: number;
  checkoutUrl?: string;
  /**
   * Repeats the `checkoutUrl` above when the row comes from `cobrancaListByIds`.
   */
  transactionsOnline: { checkoutUrl?: string };
  pessoa: { id?: string; nome: string; email: string; telefone: string };
}

/**
 * Settings of the WhatsApp and SMS channels. `sendPaymentLink` sends a missing one as an empty
 * string, and uses this `messageTemplateId` only if it got none as its own argument.
 */
export interface ChannelOptions {
  integrationId?: string;
  templateName?: string;
  templateLanguage?: string;
  messageTemplateId?: string;
  smsIntegrationId?: string;
}

/**
 * Lists that the answer leaves out arrive here as empty ones, so callers can loop over them
 * without a check.
 */
interface SentCharges {
  records: ContasJson[];
  whatsappWeb: WhatsappWebEnvioJson[];
  /** Who was left out, and why. */
  falhas: string[];
}

/**
 * `dados` is what the server calls `data`. Both members are empty strings when the answer holds no
 * response.
 */
interface PrintResult {
  template: string;
  dados: string;
}

/**
 * These are spread over the defaults in `importa`, so a member that is present wins, even if its
 * value is undefined. Leave a member out to get its default.
 */
export interface ImportOptions {
  importAccount?: boolean;
  importPerson?: boolean;
  importChartOfAccounts?: boolean;
  importCostCenter?: boolean;
  updateIfExists?: boolean;
  validateOnly?: boolean;
  /** Titles without a day of issue arose before this month. */
  deAntes?: boolean;
}

/**
 * Calls to which `call` adds the service's own `tipo`, written as verb and path. A call that isn't
 * listed goes out without the kind unless its request names it, as those for listing do.
 */
const stamped = new Set(
  [
    calls.create,
    calls.update,
    calls.alteracaoConjunta,
    calls.faturamentoConjunto,
    calls.addPagamento,
    calls.import,
  ].map(({ verb, path }) => `${verb} ${path}`),
);

/**
 * Wording of the question in `askingForWithdrawal`; the reply travels as `withdrawnBefore`.
 */
const sameCash = { title: "Já foi pago?", yes: "Sim", no: "Não" };

/**
 * Wording of the question asked while a title is created; the reply travels as `mesmaDivida`.
 */
const sameDebt = { title: "Conta já lançada?", yes: "Sim, é a mesma", no: "Não, lançar outra" };

/** Pays a bill. Where its cash seems to have left the till before, whoever pays says so. */
const askingForWithdrawal = <Answer>(
  once: OnceKey | undefined,
  pay: (answer?: { withdrawnBefore: boolean }) => Promise<Answer>,
): Promise<Answer> =>
  answering(
    "MESMO_DINHEIRO",
    sameCash,
    (withdrawnBefore) => pay(withdrawnBefore === undefined ? undefined : { withdrawnBefore }),
    once,
  );

/** Tells developers what failed, and hands the failure on. */
const noted = <T>(text: string, work: () => Promise<T>): Promise<T> => logged(text, work());

/** The payments of the current title. */
class PagamentosSchema extends BaseService<PagamentoJson> {
  /**
   * `declare` only narrows the type of a field that the base class owns. An ordinary field
   * declaration could define the property anew after `super` and reset it to undefined.
   */
  declare readonly parent: ContaService;
  /** A payment is booked once, also when its answer was lost and another title was opened meanwhile. */
  private readonly once = new OnceKeys();

  /**
   * Ties the list to the `pagamentos` member of the title that is current in the parent.
   */
  constructor(parent: ContaService) {
    super({ parent, parentField: "pagamentos" });
  }

  /** Books a payment and makes the answered title the current one. */
  async adicionaPagamento(pagamento: PagamentoJson): Promise<ContasJson | undefined> {
    // Read before anything is awaited: the payment belongs to the title that is open now, whatever
    // is opened while the question or the answer is pending.
    const { id } = this.parent.record;
    // The key is filed under the title's id, which lets deleting or cancelling a payment drop it
    // again by the same name.
    const once = this.once.of("pay", id);
    try {
      const { contas } = await askingForWithdrawal(once, (answer) =>
        this.parent.call(calls.addPagamento, { id, pagamento, ...answer }, { once }),
      );
      return this.take(contas);
    } catch (error) {
      // An earlier try was booked after all: show its result beside the message.
      const { code, body } = error as ErrorRecord;
      // The error's body carries the answer of the booking that went through, and its title is
      // merged as after a normal success. A body without an answer merges nothing, and other error
      // codes leave the record alone.
      if (code === "ALREADY_DONE")
        this.take((body as { answer?: { contas?: ContasJson } } | undefined)?.answer?.contas);
      // Thrown on even after the merge, so the caller doesn't take this attempt for a new payment.
      throw error;
    }
  }

  /**
   * Deletes the payment that is current in this service, so it has to be selected first. The
   * answered title is merged into the parent, which brings its sums up to date.
   */
  async deletarPagamento(): Promise<ContasJson | undefined> {
    const { contas } = await this.parent.call(
      calls.deletePagamento,
      { id: this.parent.record.id, pagamentoId: this.record.id },
      { once: this.once.of("delete", this.record.id) },
    );
    // The title may now be paid anew. With the old key kept, that payment would pass for a repeat
    // of the deleted one. This stands after the call, so a failed deletion keeps the key.
    this.once.forget("pay", this.parent.record.id);
    return this.take(contas);
  }

  /**
   * Keeps the payment but marks it as cancelled with the reason, by an update instead of a
   * deletion. The key for paying is dropped afterwards for the same reason as in
   * `deletarPagamento`.
   */
  async cancelarPagamento(motivo: string): Promise<ContasJson | undefined> {
    const pagamento = { situacao: "CANCELADO", motivoCancelamento: motivo };
    const request = { id: this.parent.record.id, pagamentoId: this.record.id, pagamento };
    const { contas } = await this.parent.call(calls.updatePagamento, request, {
      once: this.once.of("cancel", this.record.id),
    });
    this.once.forget("pay", this.parent.record.id);
    return this.take(contas);
  }

  /**
   * Merges an answered title into the parent's record. Without one in the answer the record stays
   * as it is, and the caller gets undefined.
   */
  private take(contas?: ContasJson): ContasJson | undefined {
    if (contas) this.parent.mergeRecord(contas);
    return contas;
  }
}

/** Payables or receivables: one instance serves one kind. */
export class ContaService extends BaseCrudService<ContasJson> {
  /**
   * Fixed for the life of the instance. It decides the permission, the report category and the
   * kind sent with requests.
   */
  readonly tipo: TitleKind;
  readonly moduleBasePath = "contas";
  // A seller's commissions of a month are paid by what stands below them.
  summaryItems = [moneySum("valor"), moneySum("divida")].map((item) => ({ ...item, ofAll: true }));
  /**
   * Names the pending titles alone. For the operator IN several statuses would stand in `value`
   * separated by commas, as in `likeNew`.
   */
  readonly usualFilter: FilterConditionJson[] = [
    {
      fieldName: "situacao",
      fieldType: "MULTI_SELECT",
      operator: "IN",
      label: titleFields.situacao.caption,
      value: "PENDENTE",
      values: [],
    },
  ];
  readonly pagamentosSchema: PagamentosSchema;
  /** Of a recurring title: for which ones the next save changes amount and day. */
  alcance: AlcanceJson | "" = "";
  /** Whoever adds the title has said already that it isn't one of those that are known. */
  isAnother = false;

  /**
   * Serves receivables unless told otherwise. The filter module is chosen from the parameter,
   * because `this.tipo` can't be read before `super` has returned.
   */
  constructor(tipo: TitleKind = "rec") {
    super({
      calls,
      entityKey: "contas",
      filterModule: tipo === "pag" ? "contaspagar" : "contasreceber",
      fields: titleFields,
      findGridColumns: gridColumns(titleFields, {
        numero: { caption: "Nº", width: 64, minWidth: 64, alignment: "left" },
        vencimento: { width: 108 },
        situacaoDias: { caption: "Prazo", width: 158, allowSorting: false, onCard: true },
        descricao: { width: "*", minWidth: 280, openRecordLink: true },
        parcela: { width: 74, onCard: true },
        valor: { width: 108 },
        divida: { width: 118, onCard: true },
        situacao: { width: 108, calculateCellValue: undefined },
        planoContaNome: { width: 170, visible: false },
        numDocumento: { width: 120, visible: false },
        centroCustoNome: { width: 150, visible: false },
        tipoPagamento: { width: 140, visible: false },
        dataHoraQuitacao: { width: 112, visible: false },
        createdAt: { width: 112, visible: false },
      }),
    });
    this.tipo = tipo;
    this.pagamentosSchema = new PagamentosSchema(this);
  }

  /**
   * Looked up by kind on each read. It needs `tipo`, so it can't be read while the base
   * constructor is still running.
   */
  get codigoPermissao(): Resource {
    return titleKinds[this.tipo].permission;
  }

  /**
   * For receivables this gives the category `contas_rec_relatorios`.
   */
  getReportConfig = () => [{ grpcReportCategory: `contas_${this.tipo}_relatorios` }];

  /** Every request that creates or changes titles says of which kind they are. */
  override call<Request extends object, Answer>(
    method: Call<Request, Answer>,
    request: NoInfer<Request>,
    options?: CallOptions,
  ): Promise<Answer> {
    // Calls are told apart by the same text that `stamped` holds. Those of the charge service pass
    // through here too and match none of the special cases.
    const address = `${method.verb} ${method.path}`;
    // A false condition or an empty `alcance` spreads to nothing, so the member is left out
    // instead of being sent empty. `own` is spread after the request below, so the service's kind
    // wins over one that the caller put in.
    const own = {
      ...(stamped.has(address) && { tipo: this.tipo }),
      ...(address === `${calls.update.verb} ${calls.update.path}` && this.alcance && { alcance: this.alcance }),
    };
    if (address !== `${calls.create.verb} ${calls.create.path}`)
      return super.call(method, { ...request, ...own }, options);
    // The default applies while no reply is given: false if `isAnother` says already that this is
    // a separate debt, otherwise undefined, which leaves the question open. A reply passed in by
    // `answering` takes its place.
    const create = (mesmaDivida = this.isAnother ? false : undefined) =>
      super.call(method, { ...request, ...own, mesmaDivida }, options);
    return answering("MESMO_DINHEIRO", sameDebt, create, options?.once);
  }

  /**
   * A blank title in which the members of the form exist from the start, most of them as null.
   * `formaPagamentoPadrao` and `pagamentos` get an object and a list, because reading a member of
   * null would throw. The cast is needed since the schema's types don't allow these nulls.
   */
  override getModel(): ContasJson {
    const empty = [
      "id",
      "numero",
      "createdAt",
      "updatedAt",
      "situacao",
      "situacaoDias",
      "baixaAutomatica",
      "baixadoSistema",
      "pessoaId",
      "pessoaNome",
      "pessoaCpfCnpj",
      "pessoaReferenciaId",
      "pessoaReferenciaNome",
      "pessoaReferenciaCpfCnpj",
      "planoContaNome",
      "planoContaId",
      "centroCustoNome",
      "centroCustoId",
      "vencimento",
      "previsaoPagamento",
      "parcela",
      "parcelas",
      "periodicidade",
      "periodicidadeQuantidade",
      "tipoMoeda",
      "valorCotacao",
      "cotacaoMoeda",
      "descricao",
      "obs",
      "valor",
      "taxaAdm",
      "taxaValorFixo",
      "jurosMesPercentual",
      "multaPercentual",
      "diasPagamentoAposVencimento",
      "diasAtraso",
      "valorJuros",
      "valorMulta",
      "divida",
      "totalPago",
      "dataHoraQuitacao",
      "checkoutUrl",
      "boletoUrl",
      "boletoVencimento",
    ];
    return {
      ...Object.fromEntries(empty.map((member) => [member, null])),
      periodicidadeIndeterminada: false,
      formaPagamentoPadrao: { formaPagamentoId: null, formaPagamentoNome: null },
      pagamentos: [],
    } as unknown as ContasJson;
  }

  /** A title of the same person and amount, or one that comes each month, that falls due at the same time as this new one. */
  async likeNew(record: ContasJson): Promise<ContasJson | undefined> {
    const { pessoaId, valor, vencimento, parcelas } = record;
    // Without an amount or a due date there is nothing to compare, and a title split into several
    // instalments isn't looked up. A missing `parcelas` becomes 0 or NaN here, neither of which is
    // above 1, so the search goes on.
    if (!valor || !vencimento || Number(parcelas) > 1) return undefined;
    // Who is paid every week has more of them than anybody reads: ask for those days alone.
    const near = (days: number) => startOf(addDays(dayOf(vencimento), days));
    // A supplier may bring as much twice a week: whoever is asked about his former bill says nothing about this one.
    const apart = (one: ContasJson) => Math.abs(daysBetween(dayOf(one.vencimento!), dayOf(vencimento)));
    // Asks for pending and paid titles around the due date and puts the nearest first. For a title
    // due on 10 May the range runs from 5 to 15 May; one due on the 9th comes before one due on
    // the 13th. As it uses `crudList`, only titles of this service's kind are found.
    const list = async (...conditions: FilterConditionJson[]) => {
      const found = await this.crudList({
        conditions: [...conditions, { fieldName: "situacao", operator: "IN", value: "PENDENTE,QUITADO" }],
        vencimentoGte: near(-NEAR_DAYS),
        vencimentoLte: near(NEAR_DAYS),
        limit: 50,
      });
      return found.toSorted((a, b) => apart(a) - apart(b));
    };
    // Conditions carry text, so an amount of 150.5 goes out as "150.5".
    const same = { fieldName: "valor", value: String(valor) };
    // What will come each month itself, such as the internet beside the phone, is no month's bill of another.
    const about = isRecurring(record) ? [same] : aboutAsMuch(valor);
    // Without a person there is no first search, and `own` stays empty.
    const own = pessoaId ? await list({ fieldName: "pessoaId", value: pessoaId }, ...about) : [];
    // `??` starts the second search, which names no person, only if the person's own titles gave
    // no match. With a person known it asks for exactly the same amount. Without one it uses
    // `about`, which for a title that doesn't recur comes from `aboutAsMuch`.
    return likeliest(own, valor) ?? likeliestUnnamed(await list(...(pessoaId ? [same] : about)), record);
  }

  /**
   * Takes effect with the next update, where `call` adds it. `call` doesn't clear it; `setModel`
   * does.
   */
  changesFor(reach: AlcanceJson): void {
    this.alcance = reach;
  }

  /** Lean answers leave out what the form binds to. */
  override setModel(record: ContasJson): void {
    // A reach chosen for one title must not carry over to the next one that is loaded.
    this.alcance = "";
    // Changes the given object itself. Only null or missing members are filled, so payments that
    // came along stay.
    record.pagamentos ??= [];
    record.formaPagamentoPadrao ??= {};
  }

  /**
   * Sends the whole filter along and also copies the members that the request knows by name. The
   * kind is set here because `calls.list` is not in `stamped`.
   */
  override crudList(filter: ListParams = {}): Promise<ContasJson[]> {
    return noted("Erro ao listar contas:", async () => {
      const { situacao } = filter;
      const request: ListContasRequestJson = { filter: filter as object, tipo: this.tipo };
      // The request takes a list of statuses and gets one entry, such as "PENDENTE".
      if (situacao) request.situacao = [String(situacao)];
      // Each name stands for two bounds: `vencimento` fills `vencimentoGte` and `vencimentoLte`.
      // `keptBound` is told which end of the range it handles.
      for (const member of ["vencimento", "quitacao", "importadaEm"] as const) {
        request[`${member}Gte`] = keptBound(filter[`${member}Gte`], "from");
        request[`${member}Lte`] = keptBound(filter[`${member}Lte`], "to");
      }
      for (const member of [
        "descricao",
        "planoContaNome",
        "centroCustoNome",
        "numDocumento",
        "pessoaReferenciaId",
      ] as const) {
        // An emptied filter field is falsy and is left out, so it doesn't narrow the list.
        if (filter[member]) request[member] = String(filter[member]);
      }
      // An empty list is truthy and is sent as well; only a missing one is left out.
      if (filter.ids) request.ids = filter.ids;
      return (await this.call(calls.list, request)).contasList ?? [];
    });
  }

  /**
   * The check in `answered` runs inside `noted`, so an answer without an id is logged just like a
   * failed request. `crudUpdate` works the same way.
   */
  override crudCreate(): Promise<{ record: ContasJson }> {
    return noted("Erro ao criar conta:", async () => this.answered(await super.crudCreate()));
  }

  override crudUpdate(params?: UpdateParams): Promise<{ record: ContasJson }> {
    return noted("Erro ao atualizar conta:", async () => this.answered(await super.crudUpdate(params)));
  }

  /**
   * Refuses a record without an id, because later requests such as cancelling or printing address
   * the title by it.
   */
  private answered(result: { record: ContasJson }): { record: ContasJson } {
    if (!result.record?.id) throw errorRecord("Resposta inválida do servidor");
    return result;
  }

  /**
   * Sends the `comprovante` of the payment that is current in `pagamentosSchema`, so that payment
   * has to be selected before. The title in the answer is merged into the record, and the whole
   * answer goes back to the caller.
   */
  atualizaComprovante() {
    return noted("Erro ao atualizar comprovante:", async () => {
      const { id: pagamentoId, comprovante } = this.pagamentosSchema.record;
      const answer = await this.call(calls.atualizaComprovante, {
        id: this.record.id,
        pagamentoId,
        base64: comprovante?.base64,
      });
      if (answer.contas) this.mergeRecord(answer.contas);
      return answer;
    });
  }

  /** Takes over what the server has already: it is no unsaved change. */
  takeNews(news: ContasJson): void {
    // Written into all three copies, so that comparing them finds no difference in these members.
    // `Object.assign` touches only the members that `news` has, and other edits in `record`
    // survive.
    for (const record of [this.record, this.oldRecord, this.receivedRecord]) Object.assign(record, news);
  }

  /**
   * Has the boleto made for the title with this id, which need not be the current one. An omitted
   * payment form goes out as an empty string.
   */
  async gerarBoleto(id: string, formaPagamentoId = ""): Promise<ContasJson | undefined> {
    const { contas } = await this.call(chargeCalls.geraBoleto, { id, formaPagamentoId });
    // Another title may have been opened while the request ran, and its form must not receive
    // these values. The caller gets the answer in both cases.
    if (contas && contas.id === this.record.id) {
      // Only these members are taken from the answer, so unsaved input elsewhere in the form isn't
      // overwritten.
      const { boletoUrl, boletoVencimento, jurosMesPercentual, multaPercentual } = contas;
      this.takeNews({ boletoUrl, boletoVencimento, jurosMesPercentual, multaPercentual, avisoBoleto: "" });
    }
    return contas;
  }

  /** Idempotency keys: a retry after a lost answer does not send the same charge twice. */
  private readonly charges = new OnceKeys();

  /**
   * Takes either plain ids or rows from `cobrancaListByIds`. Rows bring the recipient's name,
   * email and phone along; with plain ids `destinatarios` stays empty.
   */
  async sendPaymentLink(
    items: (string | ChargeRow)[] = [],
    email = "",
    channel = "",
    emailIntegrationId = "",
    whatsapp: ChannelOptions = {},
    messageTemplateId = "",
  ): Promise<SentCharges> {
    // As soon as one row is in the list, the request is built from the rows alone. Callers
    // therefore shouldn't mix them with plain ids.
    const rows = items.filter((item): item is ChargeRow => typeof item === "object");
    // `Required` makes the compiler ask for every member of the request, so one added to the
    // schema can't be forgotten here.
    const request: Required<SendPaymentLinkRequestJson> = {
      ids: rows.length ? rows.map(({ id }) => id) : (items as string[]),
      destinatarios: rows.map(({ id, pessoa }) => ({
        contaId: id,
        nome: pessoa?.nome ?? "",
        email: pessoa?.email ?? "",
        telefone: pessoa?.telefone ?? "",
      })),
      email,
      channel,
      emailIntegrationId,
      whatsappIntegrationId: whatsapp.integrationId ?? "",
      whatsappTemplateName: whatsapp.templateName ?? "",
      whatsappTemplateLanguage: whatsapp.templateLanguage ?? "",
      messageTemplateId: messageTemplateId || whatsapp.messageTemplateId || "",
      smsIntegrationId: whatsapp.smsIntegrationId ?? "",
      together: false,
    };
    // The key is looked up by channel and title ids, so the same titles sent through another
    // channel are a charge of their own.
    const {
      contasList = [],
      whatsappWeb = [],
      falhas = [],
    } = await this.call(chargeCalls.sendPaymentLink, request, {
      once: this.charges.ofMessage(channel, ...request.ids),
    });
    return { records: contasList, whatsappWeb, falhas };
  }

  /**
   * Fetches the titles, then their people in one further request, and joins the two by the
   * person's id.
   */
  async cobrancaListByIds(ids: string[]): Promise<ChargeRow[]> {
    const titles = (await this.crudListByIds(ids)) ?? [];
    // `|| []` drops titles without a person and the set drops repeats: titles of A, A, nobody and
    // B lead to a request for A and B.
    const personIds = [...new Set(titles.flatMap(({ pessoaId }) => pessoaId || []))];
    // Without any person no request is made, and the rows get no contacts.
    const people = personIds.length ? await new PersonService().crudListByIds(personIds) : [];
    const contacts = new Map(people.map((person) => [person.id, person.contacts]));
    return titles.map(
      ({ id = "", numDocumento, parcela, situacao, descricao, divida, valor, checkoutUrl, pessoaId, pessoaNome }) => {
        const known = contacts.get(pessoaId) ?? [];
        // If at least one contact is marked for billing, `billedAddress` gets them all to choose
        // from. Otherwise it sees only the first, so of two unmarked contacts the second is never
        // charged.
        const charged = known.some(({ receivesBilling }) => receivesBilling) ? known : known.slice(0, 1);
        const [email, telefone] = (["email", "phone"] as const).map((member) => billedAddress(charged, member));
        // `||` also skips empty text and zero. A title without a document number shows its
        // instalment, and one with a debt of 0 and an amount of 80 is listed with 80.
        return {
          id,
          numero: numDocumento || parcela || "",
          situacao,
          descricao,
          valorTotal: Number(divida || valor || 0),
          checkoutUrl,
          transactionsOnline: { checkoutUrl },
          pessoa: { id: pessoaId, nome: pessoaNome ?? "", email, telefone },
        };
      },
    );
  }

  executaAlteracaoConjunta({ filtro, alteracoes }: JointChange) {
    // Chooses the titles in the shape of a list request. Conditions without an id are left out,
    // while `ids` goes along even when empty.
    const listContasRequest: ListContasRequestJson = {
      filter: { ids: filtro.ids ?? [] },
      ...(filtro.pessoa?.id && { pessoaId: filtro.pessoa.id }),
      ...(filtro.planoConta?.id && { planoContaId: filtro.planoConta.id }),
      ...(filtro.centroCusto?.id && { centroCustoId: filtro.centroCusto.id }),
      ...(filtro.semPlanoConta && { semPlanoConta: true }),
    };
    // Takes out the members that need another shape. What remains, such as `removerPlanoContas` or
    // `tipoMoeda`, is passed on as it is.
    const { planoConta, centroCusto, valor, vencimento, ...flags } = alteracoes;
    // An account or cost centre that wasn't chosen goes out as empty text. The amount is left out
    // only when null or missing, so 0 is sent as a real amount; an empty due date is left out.
    const alteracao = {
      ...flags,
      planoContaId: planoConta?.id ?? "",
      planoContaNome: planoConta?.nome ?? "",
      centroCustoId: centroCusto?.id ?? "",
      centroCustoNome: centroCusto?.nome ?? "",
      ...(valor != null && { valor }),
      ...(vencimento && { vencimento }),
    };
    return noted("Erro ao executar alteração conjunta:", () =>
      this.call(calls.alteracaoConjunta, { listContasRequest, alteracao }),
    );
  }

  /**
   * Settles the titles together, or hands over to `recebeParcial` with the same key. The default
   * key is new for each call, so a caller whose retry should count as the same settlement has to
   * pass its own.
   */
  executaFaturamentoConjunto({ filtro, faturamento }: JointSettlement, once = new OnceKey()) {
    if (faturamento.valorParcial != null) return this.recebeParcial({ filtro, faturamento }, once);
    const { formaPagamento, caixa, cartaCreditoId = "", divida = 0, valor } = faturamento;
    // A `valor` of 0 is left out like a missing one, whereas `divida` goes along even as 0.
    const request = {
      ids: filtro.ids,
      divida,
      ...(valor && { valor }),
      ...(formaPagamento?.id && { formaPagamentoId: formaPagamento.id, formaPagamentoNome: formaPagamento.nome ?? "" }),
      ...(caixa?.id && { caixaId: caixa.id, caixaNome: caixa.nome ?? "" }),
      cartaCreditoId,
    };
    return noted("Erro ao executar faturamento conjunto:", () =>
      askingForWithdrawal(once, (answer) => this.call(calls.faturamentoConjunto, { ...request, ...answer }, { once })),
    );
  }

  /**
   * Books one payment on the first id of the filter, so callers pass a single title. Unlike
   * `adicionaPagamento` it leaves the current record alone and just returns the answer.
   */
  recebeParcial({ filtro, faturamento }: JointSettlement, once = new OnceKey()) {
    const { formaPagamento, caixa, cartaCreditoId = "", valorParcial } = faturamento;
    const pagamento = {
      formaPagamentoId: formaPagamento?.id ?? "",
      formaPagamentoNome: formaPagamento?.nome ?? "",
      caixaId: caixa?.id ?? "",
      caixaNome: caixa?.nome ?? "",
      cartaCreditoId,
      valor: valorParcial ?? 0,
    };
    return askingForWithdrawal(once, (answer) =>
      this.call(calls.addPagamento, { id: filtro.ids[0], pagamento, ...answer }, { once }),
    );
  }

  imprimirRecibo(pagamentoId: string | null = null, ids: string[] = []): Promise<PrintResult> {
    return noted("Erro ao imprimir recibo:", async () => {
      // Stands in when no ids are given: the current title, or nothing while it is unsaved.
      const own = this.record.id ? [this.record.id] : [];
      const wanted = (ids.length ? ids : own).filter(Boolean);
      // Stops before any request is made. Blank ids were filtered out above, so a list of nothing
      // but blanks ends here too.
      if (!wanted.length) throw errorRecord("Nenhuma conta informada para impressão do recibo");
      // A payment belongs to one title, so its id is passed on only when exactly one title is
      // printed. With two titles it goes out empty.
      const { response } = await this.call(calls.imprimirRecibo, {
        ids: wanted,
        pagamentoId: pagamentoId && wanted.length === 1 ? pagamentoId : "",
      });
      return { template: response?.template ?? "", dados: response?.data ?? "" };
    });
  }

  /**
   * The default is read at the time of the call and means the current title. While that has no id,
   * the list is empty.
   */
  imprimirDuplicata(ids: string[] = this.record.id ? [this.record.id] : []): Promise<PrintResult> {
    return noted("Erro ao imprimir duplicata:", async () => {
      const { response } = await this.call(calls.duplicata, { ids, tipoRelatorio: "" });
      return { template: response?.template ?? "", dados: response?.data ?? "" };
    });
  }

  importaPorArquivo(
    fileContent: string,
    fileName: string,
    options: ImportOptions = {},
    once?: OnceKey,
  ): Promise<ImportResponseJson> {
    return noted("Erro ao importar arquivo:", () => this.importa({ fileContent, fileName }, options, once));
  }

  /**
   * Shared by the import of a file and that of titles already read. The order of the spreads
   * matters: `{ validateOnly: true }` replaces that one default and keeps the other five. `call`
   * adds the kind.
   */
  private importa(content: ImportRequestJson, options: ImportOptions, once?: OnceKey): Promise<ImportResponseJson> {
    const usual = {
      importAccount: true,
      importPerson: true,
      importChartOfAccounts: true,
      importCostCenter: true,
      updateIfExists: false,
      validateOnly: false,
    };
    return this.call(calls.import, { ...content, ...usual, ...options }, { timeout: IMPORT_TIMEOUT, once });
  }

  /**
   * Imports titles that are in memory already, with the default options and no file name. Counters
   * are filled with 0, since protobuf's JSON may leave out members that hold their default value.
   */
  async importaContasLidas(contas: ContasJson[]) {
    const {
      total = 0,
      success = 0,
      failed = 0,
      errosByCategory = {},
    } = await this.importa({ contas, fileName: "" }, {});
    return { total, success, failed, errosByCategory };
  }

  /** Most titles that `contasPendentes` answers, the earliest first. */
  static readonly mostPending = 200;
  /**
   * A missing `first` or `last` leaves that end of the range open. `tipo` may name the other kind;
   * this works because `calls.list` isn't in `stamped`, or `call` would overwrite it with the
   * service's own.
   */
  async contasPendentes(
    first?: Date | null,
    last?: Date | null,
    tipo: string = this.tipo,
    conditions: FilterConditionJson[] = [],
  ): Promise<ContasJson[]> {
    return noted("Erro ao buscar contas pendentes:", async () => {
      const request: ListContasRequestJson = {
        situacao: ["PENDENTE"],
        tipo,
        orderBy: [{ fieldName: "vencimento" }],
        orderDirection: ["asc"],
        filter: { limit: ContaService.mostPending, conditions },
        ...(first && { vencimentoGte: dayEdge(first, "from") }),
        ...(last && { vencimentoLte: dayEdge(last, "to") }),
      };
      return (await this.call(calls.list, request)).contasList ?? [];
    });
  }

  /** Warns that deleting a recurring title ends it, which would be noticed only when the next one is due. */
  override deleteWarning = (titles: ContasJson[]): string | undefined =>
    titles.some((title) => isRecurring(title) && !title.periodicidadeProximaGerada && title.situacao !== "CANCELADO")
      ? "Esta conta fixa termina aqui, e as próximas não serão geradas. Para deixar de fora só este vencimento, cancele a conta."
      : undefined;

  /** Cancels the current title with the reason that stands in it; with `seguintes` all that follow in its row too. */
  async cancelar(seguintes = false): Promise<void> {
    // The reason is taken from the record, so the form has to put it there before this is called.
    const { id, origem = "", origemId = "", motivoCancelamento } = this.record;
    const { contas } = await this.call(calls.cancelar, {
      id,
      origem,
      origemId,
      motivo: motivoCancelamento ?? "",
      seguintes,
    });
    // The answered title goes through `mapRecord` and becomes the current one. Without a title in
    // the answer the record stays as it was.
    if (contas) this.setRecord(this.mapRecord(contas as AnyRecord));
  }

  /** Replaces several titles by one, or by the agreed instalments. */
  async mesclaContas(ids: string[], once?: OnceKey, agreement?: Renegotiation): Promise<void> {
    // Spreading a missing agreement adds nothing, and only the ids go out. With one, instalments,
    // due date, amount and debt go along.
    await this.call(calls.mesclaContas, { ids, ...agreement }, { once });
  }

  /**
   * Returns the copy without making it the current title; an answer without one gives an empty
   * object.
   */
  async clonarConta(id: string, once?: OnceKey): Promise<ContasJson> {
    return (await this.call(calls.clone, { id }, { once })).contas ?? {};
  }

  /** The titles that came from these records, such as the payments of an order. */
  async listarPorOrigem(origemIds: string[]): Promise<ContasJson[]> {
    // No origins means no titles, so the answer is given without a request.
    if (!origemIds.length) return [];
    return (await this.call(calls.list, { origemId: origemIds, tipo: this.tipo })).contasList ?? [];
  }

  /**
   * The default parameter reads the selected integration at each call, so a changed selection
   * counts from the next document on. Reading gets the same long timeout as an import.
   */
  leDocumentoComIa(documento: LeDocumentoIaRequestJson, aiIntegrationId = getSelectedAiIntegrationId()) {
    return this.call(calls.leDocumentoIa, { ...documento, aiIntegrationId }, { timeout: IMPORT_TIMEOUT });
  }

  /** Accounts of the chart for titles that have none: of these, or of all. */
  sugerePlanoConta(ids: string[], aiIntegrationId = getSelectedAiIntegrationId()) {
    // The kind belongs inside `listContasRequest`, where `call` would not put it, so it is set by
    // hand.
    return this.call(
      calls.sugerePlanoContaIa,
      { listContasRequest: { tipo: this.tipo, ids, semPlanoConta: true }, aiIntegrationId },
      { timeout: IMPORT_TIMEOUT },
    );
  }

  /**
   * This request names the kind `type` instead of `tipo`. It comes last and so replaces a `type`
   * given by the caller.
   */
  exporta(request: ExportRequestJson) {
    return this.call(calls.export, { ...request, type: this.tipo });
  }

  /**
   * Sends no kind, so the request is the same from a service for payables and one for receivables.
   */
  async dashboard() {
    return await this.call(calls.dashboard, {});
  }
}
