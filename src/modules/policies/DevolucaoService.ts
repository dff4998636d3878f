/*
 * Manages returns of goods: the record with its customer and items, the refund, the fiscal note
 * and the store credit. setPessoa and addProduto build up the return and store it; reembolso then
 * fetches what the customer gets and remembers the amount, which finaliza sends along as what the
 * user has seen. Operations that answer with a changed return pass it through take, which merges
 * it only if that return is still the open one. The helpers at the top provide captions, the
 * status badge and the customer's data as the return keeps them.
 */
import { DescontoService as discounts } from "#schema/desconto/desconto_calls.js";
import { DevolucaoService as calls } from "#schema/devolucao/devolucao_calls.js";
import type {
  DevolucaoJson,
  DevolucaoProdutoJson,
  GeraFromPedidoResponseJson,
  ItemDevolverJson,
  ItensPedidoResponseJson,
  ReembolsoResponseJson,
  VendaDoClienteRequestJson,
  VendaDoClienteResponseJson,
} from "#schema/devolucao/devolucao_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { type Fields, OF } from "@/core/fields/fields";
import { escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { formataDinheiro } from "@/core/format/numbers";
import { formatDocument } from "@/core/format/text";
import { fromCents, lineTotal, sum, toCents } from "@/core/money/money";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { BaseService, type FindFilter, type ListParams, type ServiceOptions } from "@/core/services/BaseService";
import { errorRecord } from "@/core/services/errors";
import type { OnceKey } from "@/core/services/once";
import { parseChaveAcesso } from "@/modules/nfe/shared/accessKey";
import { noteKinds } from "@/modules/nfe/shared/noteKinds";
import { partyOf } from "@/modules/people/shared/party";
import { askingForCount } from "@/modules/stock/shared/countedBefore";

/** What the note of a return needs, as long as nobody is named who has brought the goods back. */
export const whoReturned = ({ chaveNfeOrigem }: DevolucaoJson): string =>
  parseChaveAcesso(chaveNfeOrigem)?.modelo === noteKinds.nfce.model
    ? "Quem devolveu? Sem nome e CPF ou CNPJ, a nota sai em nome da própria empresa."
    : "Quem devolveu? A nota precisa de nome e CPF ou CNPJ.";

/**
 * The grid picks some of these by key and adds widths and formats; captions and types come from
 * here, so a renamed key must be renamed in the constructor's columns as well.
 */
export const returnFields = {
  [OF]: "devolucao.Devolucao",
  situacao: { caption: "Situação" },
  numero: { caption: "Número" },
  "pessoa.nome": { caption: "Cliente" },
  "pessoa.cpfCnpj": { caption: "Cpf/Cnpj" },
  vendaNumero: { caption: "Pedido" },
  createdAt: { caption: "Data/Hora Criação", type: "datetime" },
  cartaCreditoNumero: { caption: "Nº Carta Crédito" },
  nfeNumero: { caption: "NFe" },
  nfeSituacao: { caption: "Situação da NFe" },
  total: { caption: "Total", type: "currency" },
  valorAcrescimo: { caption: "Acréscimo", type: "currency" },
  valorImpostos: { caption: "Impostos cobrados na nota", type: "currency" },
  motivoDevolucao: { caption: "Motivo" },
  cancelamentoMotivo: { caption: "Motivo do cancelamento" },
  chaveNfeOrigem: { caption: "Chave da nota de origem" },
  obs: { caption: "Observações" },
} satisfies Fields<DevolucaoJson>;

/** What the customer gets for his goods when they are back. */
export type Refund = "letter" | "cash" | "asPaid" | "none";

/**
 * The codes are those that the status filter offers and that getModel starts from. The texts
 * appear as a tooltip, not in the badge.
 */
const states: Record<string, [kind: "success" | "danger" | "info", icon: string, description: string]> = {
  FINALIZADA: ["success", "ri-checkbox-circle-line", "Devolução finalizada com sucesso"],
  CANCELADA: ["danger", "ri-close-circle-line", "Devolução cancelada"],
  PENDENTE: ["info", "ri-time-line", "Devolução pendente de finalização"],
};

export function returnStateHtml(situacao: string): string {
  // A status missing from the table gets a neutral badge with a question mark, and its code is
  // still shown, so a new status on the server does not break the list.
  const [kind, icon, description] =
    states[situacao] ?? (["default", "ri-question-line", "Status desconhecido"] as const);
  return `<span title="${escapeHtml(description)}">${statusBadgeHtml(situacao, kind, icon)}</span>`;
}

/**
 * A function, not a constant, so that two returns never share one customer object. Its result also
 * fixes the shape that customerFrom must deliver.
 */
const emptyCustomer = () => ({
  id: "",
  nome: "",
  nome2: "",
  cpfCnpj: "",
  ie: "",
  telefone: "",
  email: "",
  endCep: "",
  endCidade: "",
  endCidadeCodigo: "",
  endNumero: "",
  endEndereco: "",
  endUf: "",
  endBairro: "",
});

/** The customer as the return keeps him; nothing of the one before stays. */
export function customerFrom(person: PersonJson & { nome?: string; nome2?: string }): ReturnType<typeof emptyCustomer> {
  // partyOf supplies the registration, contact and first address; the names are set after it and
  // win. The || falls back on an empty string too, so a person who arrives with nome instead of
  // name, as the return itself stores him, keeps his name.
  return { ...partyOf(person), nome: person.name || person.nome || "", nome2: person.name2 || person.nome2 || "" };
}

/** The items of a return; they reach the server with it. */
export class DevolucaoProdutoService extends BaseService<DevolucaoProdutoJson> {
  constructor(options: ServiceOptions) {
    super(options);
    this.findGridColumns = [
      { name: "produtoNome", caption: "Produto", width: "*", minWidth: 180 },
      { name: "codigoBarra", caption: "Código", width: 130 },
      { name: "un", caption: "UN", width: 60 },
      { name: "quantidade", caption: "Quantidade", type: "number", decimals: 4, width: 110 },
      { name: "valorUnitario", caption: "Valor Unitário", type: "unit-price", width: 120 },
      { name: "total", caption: "Total", type: "currency-no-symbol", width: 120 },
    ];
  }

  override getModel(): DevolucaoProdutoJson {
    return {
      id: "",
      produtoId: "",
      variationProductId: "",
      vendaItemId: "",
      produtoNome: "",
      codigo: "",
      codigoBarra: "",
      un: "",
      obs: "",
      quantidade: 0,
      valorUnitario: 0,
      total: 0,
    };
  }
}

/**
 * What a product picker hands over. Here id is the product's, not that of an item in the return:
 * addProduto stores it as produtoId.
 */
interface ProductChoice {
  id?: string | null;
  variationProductId?: string | null;
  nome?: string | null;
  quantidade?: number | null;
  valorUnitario?: number | null;
  un?: string | null;
}

/** Goods that customers bring back. */
export class DevolucaoService extends BaseCrudService<DevolucaoJson> {
  readonly produtosSchema: DevolucaoProdutoService;

  constructor() {
    super({
      calls,
      entityKey: "devolucao",
      filterModule: "devolucao",
      fields: returnFields,
      findGridColumns: gridColumns(returnFields, {
        situacao: { width: 140 },
        numero: { width: 90, openRecordLink: true },
        "pessoa.nome": { width: "*", minWidth: 180 },
        "pessoa.cpfCnpj": { width: 150, customizeText: ({ value }) => formatDocument(String(value ?? "")) },
        createdAt: { width: 150, format: "dd/MM/yyyy HH:mm" },
        cartaCreditoNumero: { width: 135 },
        nfeNumero: { width: 80 },
        total: { width: 110 },
      }),
    });
    this.findFilters = this.getFilters();
    // Items edited through this service live in the field produtos of the return that is open
    // here.
    this.produtosSchema = new DevolucaoProdutoService({ parent: this, parentField: "produtos" });
  }

  getFilters(): FindFilter[] {
    // The empty value stands for all statuses and is the default of the filter below.
    const options = [
      ["", "Todos"],
      ["PENDENTE", "Pendentes"],
      ["FINALIZADA", "Finalizadas"],
      ["CANCELADA", "Canceladas"],
    ].map(([value, text]) => ({ value, text }));
    return [
      {
        name: "main",
        type: "textbox",
        width: "400px",
        label: "Consulta por Número, Produto, Nome ou CPF/CNPJ do cliente.",
      },
      { name: "situacao", type: "combobox", label: "Situação", default: "", options },
      { name: "createdAtGte", type: "date", label: "Criado (A partir) " },
      { name: "createdAtLte", type: "date", label: "Criado (Até) " },
    ];
  }

  override getModel(): DevolucaoJson {
    return {
      situacao: "PENDENTE",
      pessoa: emptyCustomer(),
      vendaId: "",
      vendaNumero: "",
      chaveNfeOrigem: "",
      motivoDevolucao: "",
      obs: "",
      produtos: [],
    };
  }

  override setModel(record: DevolucaoJson): void {
    // Fields that the stored customer lacks become empty strings; those that are present win,
    // because they are spread last. A return without a customer gets a complete empty one, so the
    // form can bind to it.
    record.pessoa = { ...emptyCustomer(), ...record.pessoa };
    record.produtos ??= [];
  }

  override async crudList(params: ListParams = {}): Promise<DevolucaoJson[]> {
    try {
      // Gives the base service a text in main and fresh copies of both condition lists, so the
      // caller's arrays are not shared with it.
      return await super.crudList({
        ...params,
        main: params.main ?? "",
        conditions: [...(params.conditions ?? [])],
        orConditions: [...(params.orConditions ?? [])],
      });
    } catch (failure) {
      console.error("Erro ao listar devoluções:", failure);
      // Thrown on after logging, so that the caller learns of the failure and does not take it for
      // an empty list.
      throw failure;
    }
  }

  /**
   * Answers HTML for the status, plain text for numbers and amounts, and an empty object where
   * there is nothing to add.
   */
  styleCell(field: string, row: DevolucaoJson & { tipoMoeda?: string }): string | object {
    if (field === "situacao") return row.situacao ? returnStateHtml(row.situacao) : {};
    // A missing number becomes a single space, not an empty string.
    if (field === "cartaCreditoNumero" || field === "nfeNumero") return String(row[field] || " ");
    // Only a row that names its currency is formatted here; others keep the format of their
    // column.
    if (field === "total" && row.tipoMoeda) return formataDinheiro(row.total, row.tipoMoeda);
    return {};
  }

  async setPessoa(person: PersonJson): Promise<DevolucaoJson> {
    // Checked before anything is changed, so a person without an id leaves the return and its
    // customer as they were.
    if (!person.id) throw errorRecord("Cliente inválido: registro sem identificador");
    this.record.pessoa = customerFrom(person);
    await this.save();
    return this.record;
  }

  /** What the shop asks for it today, discount rules included: without its receipt nobody knows that more was paid. */
  async precoDeHoje({ id, variationProductId, valorUnitario }: ProductChoice): Promise<number> {
    const valor = Number(valorUnitario ?? 0);
    // The customer is part of the question, so the answer can depend on who is named at this
    // moment. The channel is fixed to the physical shop.
    const request = {
      clienteId: this.record.pessoa?.id,
      canal: "CANAL_VENDA_LOJA_FISICA" as const,
      produtos: [{ produtoId: id ?? "", variationProductId: variationProductId ?? "", valor }],
    };
    const { descontos = [] } = await this.call(discounts.getDescontosProdutos, request);
    // The request names one product, so the first discount is the one that matters. The
    // subtraction is done in whole cents to avoid remainders of floating point: 18.90 less 4.01 is
    // 1890 - 401 = 1489, hence 14.89. Without a discount the price stays.
    return fromCents(toCents(valor) - toCents(descontos[0]?.valorDesconto));
  }

  /** One more item; a return that is not stored yet is stored first. */
  async addProduto({
    id,
    variationProductId,
    nome,
    quantidade,
    valorUnitario,
    un,
  }: ProductChoice): Promise<DevolucaoProdutoJson> {
    if (!this.record.id) await this.save();
    const rows = this.produtosSchema;
    // The new row must exist before the values are assigned below, since they go into rows.record.
    rows.newRecord();
    // A missing quantity counts as 1, but a 0 that was given stays 0, because ?? replaces just
    // null and undefined.
    const price = { quantidade: quantidade ?? 1, valorUnitario: valorUnitario ?? 0 };
    // The total is worked out in cents and converted back: 3 pieces at 2.50 give 7.50. It uses the
    // defaults from the line above, so price, quantity and total of the row agree.
    const total = fromCents(lineTotal(price.valorUnitario, price.quantidade));
    Object.assign(rows.record, {
      produtoId: id ?? "",
      variationProductId: variationProductId ?? "",
      produtoNome: nome ?? "",
      un: un ?? "",
      ...price,
      total,
    });
    return (await rows.save()) as DevolucaoProdutoJson;
  }

  /** What the customer gets for the goods, and how. */
  async reembolso(devolucaoId: string): Promise<ReembolsoResponseJson> {
    const refund = await this.call(calls.reembolso, { devolucaoId });
    // Kept for finaliza, which sends it as valorVisto. It joins the amount to be given and the
    // amount set off, so call this for the same return before finishing it; otherwise finaliza
    // sends an older value or none.
    this.valorVisto = sum([refund.valor, refund.valorAbatido]);
    return refund;
  }

  itensPedido(pedidoId: string): Promise<ItensPedidoResponseJson> {
    return this.call(calls.itensPedido, { pedidoId });
  }

  /** The customer's sale from which one of the items may come. */
  vendaDoCliente(items: VendaDoClienteRequestJson): Promise<VendaDoClienteResponseJson> {
    return this.call(calls.vendaDoCliente, items);
  }

  geraFromPedido(pedidoId: string, itens: ItemDevolverJson[], once: OnceKey): Promise<GeraFromPedidoResponseJson> {
    // The once key goes into the options of the call, not into the request. The caller creates it
    // and decides when to use it again.
    return this.call(calls.geraFromPedido, { pedidoId, itens }, { once });
  }

  /** What the customer gets, as the user has seen it: a colleague may change the items meanwhile. */
  private valorVisto?: number;

  /**
   * Merges a server answer into the open record. With return A answered while B is open, the ids
   * differ and B stays untouched, yet the caller still receives A. An answer without a return
   * gives back the current record.
   */
  private take(devolucao: DevolucaoJson | undefined): DevolucaoJson {
    // The user may have gone on to another return meanwhile.
    if (devolucao && devolucao.id === this.record.id) this.mergeRecord(devolucao);
    return devolucao ?? this.record;
  }

  /** Answers what has changed elsewhere, and what is left to do. */
  async finaliza(devolucaoId: string, refund: Refund): Promise<string[]> {
    // At most one of the three flags is true; with "none" all three are false. The request is
    // built once, before askingForCount, so the amount and customer seen stay the same however
    // often the callback runs.
    const request = {
      devolucaoId,
      gerarCartaCredito: refund === "letter",
      devolverDinheiro: refund === "cash",
      devolverComoPagou: refund === "asPaid",
      valorVisto: this.valorVisto,
      clienteVisto: this.record.pessoa?.id,
    };
    // Whatever askingForCount passes to the callback is spread last and so adds to the request.
    // Missing notices become an empty list, which callers can loop over without a check.
    const { devolucao, avisos = [] } = await askingForCount((counted) =>
      this.call(calls.finaliza, { ...request, ...counted }),
    );
    this.take(devolucao);
    return avisos;
  }

  /** Enters who has returned the goods, when they are back already. */
  async informaCliente(person: PersonJson): Promise<DevolucaoJson> {
    // Uses the id of the open record, so the return must be stored already.
    const request = { id: this.record.id, devolucao: { pessoa: customerFrom(person) } };
    // The mask names pessoa alone, so the update is limited to the customer and other edits in the
    // form are not sent with it.
    return this.take((await this.call(calls.update, { ...request, updateMask: { paths: ["pessoa"] } })).devolucao);
  }

  /** `isOwnNote` answers the question whether a note that the customer has issued is that of this return. */
  async geraNfe(devolucaoId: string, isOwnNote?: boolean): Promise<DevolucaoJson> {
    // Three cases must stay apart: not asked yet is "", yes is "SIM" and no is "NAO". A plain
    // truth test would turn "not asked" into "no".
    const notaDoCliente = isOwnNote === undefined ? "" : isOwnNote ? "SIM" : "NAO";
    // Issuing the note gets up to 60,000 ms, one minute, before the call gives up.
    return this.take((await this.call(calls.geraNfe, { devolucaoId, notaDoCliente }, { timeout: 60_000 })).devolucao);
  }

  async geraCartaCredito(devolucaoId: string): Promise<DevolucaoJson> {
    // The answer goes through take, so a return opened in the meantime is not overwritten.
    return this.take((await this.call(calls.geraCartaCredito, { devolucaoId })).devolucao);
  }

  /** Answers what the customer owes again, in words. */
  async cancela(devolucaoId: string, motivo: string): Promise<string[]> {
    // The cancelled return updates the open record, while the notices go to the caller, who has to
    // show them.
    const { devolucao, avisos = [] } = await this.call(calls.cancela, { devolucaoId, motivo });
    this.take(devolucao);
    return avisos;
  }
}
