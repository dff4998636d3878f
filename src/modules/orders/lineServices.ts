/** The lists inside a sales document. Each row has calls of its own, so that a colleague's rows stay. */
import { PedidoService as calls } from "#schema/pedido/service_calls.js";
import type { PedidoPagamentoJson, PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import type { PedidoAlteracaoJson, PedidoJson, PedidoVinculadoJson } from "#schema/pedido/pedido_pb.js";
import type { Call } from "#schema/call.js";
import {
  type AnyRecord,
  BaseService,
  type CallOptions,
  type DeleteResult,
  type GridColumn,
} from "@/core/services/BaseService";
import type { ErrorRecord } from "@/core/services/errors";
import { documentType } from "./shared/documentTypes";
import type { PedidoService } from "./shared/PedidoService";

/** Equal lines entered quickly are two lines, not one call that is shared. */
const EACH: CallOptions = { skipDedup: true };

/**
 * Base of the row lists that can be written. It ties each list to one field of the document, sends
 * its calls through the document's service, and holds the steps the lists share: getting a
 * document id before adding, handling a colleague's change, and taking over the document after a
 * deletion.
 */
abstract class OrderList<Row extends AnyRecord> extends BaseService<Row> {
  protected readonly order: PedidoService;

  constructor(order: PedidoService, parentField: string) {
    super({ parent: order, parentField });
    this.order = order;
  }

  /** Calls go through the document's service. */
  override call<Request extends object, Answer>(
    method: Call<Request, Answer>,
    request: NoInfer<Request>,
    options?: CallOptions,
  ) {
    // Only the method is exchanged for the one the document's service routes to; request and
    // options pass through as they are.
    return super.call(this.order.routed(method), request, options);
  }

  /**
   * A new row needs a stored document to hang on, so the document is created first if necessary.
   * The id may be read only after that wait; before it, a new document may have none.
   */
  protected async orderId(): Promise<string> {
    await this.order.ensureCreated();
    return this.order.record.id!;
  }

  /** Stores the row. If a colleague changed it first, his values are merged into the form, and the user decides whether to save again. */
  protected async changed(work: Promise<{ pedido?: PedidoJson }>): Promise<{ record: Row }> {
    try {
      return { record: (await work).pedido as Row };
    } catch (failure) {
      const { code, body } = failure as Partial<ErrorRecord>;
      // The answer's values lie over those last received: with quantidade 1 and nome "A" received
      // and quantidade 3 in the answer, the form is given quantidade 3 and nome "A". Other
      // failures leave the form as it is.
      if (code === "CHANGED_MEANWHILE")
        this.mergeRecord({ ...this.receivedRecord, ...(body as { answer: Row }).answer });
      // Thrown again even after the merge, because nothing was stored and the caller must not take
      // the save for done.
      throw failure;
    }
  }

  /** A deleted row is gone from the whole document that comes back. */
  protected taken(pedido: PedidoJson | undefined): DeleteResult {
    // Only the field of this list is named for the merge. Without a document in the answer nothing
    // is merged, and the deletion still counts as done.
    if (pedido) this.order.mergeRecord(pedido, this.parentField);
    return true;
  }
}

/**
 * The product and the service grid hold this same object, as they do unitPrice, so changing it in
 * place would show in both.
 */
const quantity: GridColumn = {
  name: "quantidade",
  caption: "Qtd.",
  type: "number",
  decimals: 4,
  min: 0,
  width: 80,
  alignment: "right",
};
const unitPrice: GridColumn = { name: "valorUnitario", caption: "Preço", type: "unit-price", min: 0, width: 110 };

/**
 * Builds a new column on each call, unlike the shared constants above; the width is 110 unless
 * given.
 */
const money = (name: string, caption: string, width = 110): GridColumn => ({
  name,
  caption,
  type: "currency",
  min: 0,
  width,
});

/**
 * Product lines. On creation, productId is taken from creation.id; update and delete send the id
 * of the line itself under that same name.
 */
export class PedidoProdutoService extends OrderList<PedidoProdutoJson> {
  override findGridColumns: GridColumn[] = [
    { name: "numeroItem", caption: "Nº", width: 50, alignment: "right" },
    { name: "codigo", caption: "Código", width: 90, visible: false },
    { name: "nome", caption: "Produto", width: "*", minWidth: 160, cellTemplate: "custom-column-produto" },
    quantity,
    { name: "un", caption: "Un.", width: 60 },
    unitPrice,
    money("descontoValor", "Desconto", 100),
    money("valorTotal", "Total", 120),
  ];

  constructor(order: PedidoService) {
    super(order, "produtos");
  }

  /**
   * A new line starts with one unit and zero amounts, so the numeric fields are never undefined in
   * the form.
   */
  override getModel(): PedidoProdutoJson {
    return { quantidade: 1, valorUnitario: 0, descontoValor: 0, acrescimoValor: 0 };
  }

  override async crudCreate() {
    // Must come before the call: the request needs the id that an unsaved document gets only here.
    const parentId = await this.orderId();
    const type = documentType(this.order.tipoDocumento).movimentacao;
    // The type of movement follows from the type of document. EACH keeps two equal additions from
    // being joined into one call.
    const { pedido } = await this.call(
      calls.addProduct,
      { parentId, type, productId: this.creation.id, product: this.record },
      EACH,
    );
    // The answer's field is called pedido but is read here as the new line, not as the document.
    return { record: pedido as PedidoProdutoJson };
  }

  override crudUpdate() {
    // The copy last received goes along as known, beside the edited record. If the call fails with
    // CHANGED_MEANWHILE, changed merges the newer values.
    const { record, receivedRecord: known, order } = this;
    return this.changed(
      this.call(calls.updateProduct, { parentId: order.record.id, productId: record.id, product: record, known }, EACH),
    );
  }

  /**
   * Without an argument the current line is deleted. Here the answer's pedido is the whole
   * document, which taken merges.
   */
  override async crudDelete(productId = this.record.id) {
    return this.taken((await this.call(calls.deleteProduct, { parentId: this.order.record.id, productId })).pedido);
  }
}

/**
 * Service lines, handled like product lines but with calls and id fields of their own: serviceId
 * comes from creation.id when adding, and from the line when changing or deleting.
 */
export class PedidoServicoService extends OrderList<PedidoServicoJson> {
  /**
   * Reads this.order, which works because field initialisers of a subclass run after super() has
   * returned, and the base constructor has set order by then. The columns are settled at that
   * moment: a document type changed later does not add or remove the cycle column.
   */
  override findGridColumns: GridColumn[] = [
    { name: "numeroItem", caption: "Nº", width: 50, alignment: "right" },
    { name: "servicoNome", caption: "Serviço", width: "*", minWidth: 220, cellTemplate: "custom-column-servico" },
    { name: "tecnicoNome", caption: "Técnico", width: 150 },
    quantity,
    { name: "un", caption: "Un.", width: 60 },
    unitPrice,
    money("descontoValor", "Desconto", 100),
    // Beside the price, so that nobody charges an enrolment fee every month without seeing it.
    ...(this.order.tipoDocumento === "TIPO_CONTRACT"
      ? [{ name: "thisCycleOnly", caption: "Só neste ciclo", type: "boolean", width: 112 } as const]
      : []),
    money("total", "Total", 120),
  ];

  constructor(order: PedidoService) {
    super(order, "servicos");
  }

  /**
   * The category starts as unspecified rather than missing, next to the same starting amounts as a
   * product line.
   */
  override getModel(): PedidoServicoJson {
    return {
      quantidade: 1,
      valorUnitario: 0,
      descontoValor: 0,
      acrescimoValor: 0,
      categoria: "SERVICO_CATEGORIA_UNSPECIFIED",
    };
  }

  /**
   * Same order of steps as for products: get the document's id first, then add the line with the
   * movement type of the document.
   */
  override async crudCreate() {
    const parentId = await this.orderId();
    const type = documentType(this.order.tipoDocumento).movimentacao;
    const { pedido } = await this.call(
      calls.addService,
      { parentId, type, serviceId: this.creation.id, service: this.record },
      EACH,
    );
    return { record: pedido as PedidoServicoJson };
  }

  override crudUpdate() {
    const { record, receivedRecord: known, order } = this;
    return this.changed(
      this.call(calls.updateService, { parentId: order.record.id, serviceId: record.id, service: record, known }, EACH),
    );
  }

  override async crudDelete(serviceId = this.record.id) {
    return this.taken((await this.call(calls.deleteService, { parentId: this.order.record.id, serviceId })).pedido);
  }
}

/**
 * Payments of the document. Cancelling and deleting both answer with the whole document, which the
 * document's service takes over, so totals and status can change together with the list.
 */
export class PedidoPagamentoService extends OrderList<PedidoPagamentoJson> {
  override findGridColumns: GridColumn[] = [
    { name: "situacao", caption: "Situação", width: 120 },
    { name: "createdAt", caption: "Data/Hora", type: "datetime", format: "dd/MM/yyyy HH:mm", width: 150 },
    { name: "formaPagamentoNome", caption: "Forma de pagamento", width: "*", minWidth: 160 },
    { name: "numeroParcelas", caption: "Parcelas", width: 90, alignment: "right" },
    money("descontoValor", "Desconto", 100),
    money("valorPago", "Valor pago", 120),
  ];

  constructor(order: PedidoService) {
    super(order, "pagamentos");
  }

  /** Cancels the current payment. */
  async cancelarPagamento(reason: string, cancelOrder = false): Promise<PedidoJson> {
    // Both the payment's own id and that of its online counterpart are sent. The document itself
    // is cancelled along with the payment only if the caller asks for it, since cancelOrder
    // defaults to false.
    const request = {
      parentId: this.order.record.id,
      paymentId: this.record.id,
      paymentOnlineId: this.record.pagamentoOnlineId,
      reason,
      cancelOrder,
    };
    return this.order.take((await this.call(calls.cancelPayment, request)).pedido!);
  }

  /** Takes out the current payment, which never became effective. */
  async deletarPagamento(): Promise<PedidoJson> {
    return this.order.take(
      (await this.call(calls.deletePayment, { parentId: this.order.record.id, paymentId: this.record.id })).pedido!,
    );
  }
}

/**
 * Other documents linked to this one. A row has an id of its own besides pedidoId, the id of the
 * linked document, and the two must not be mixed up.
 */
export class PedidoVinculadoService extends OrderList<PedidoVinculadoJson> {
  override findGridColumns: GridColumn[] = [
    { name: "numero", caption: "Pedido Número", width: 120, cellTemplate: "custom-column-numero" },
    { name: "data", caption: "Data", type: "date", width: 110 },
    { name: "clienteNome", caption: "Cliente", width: "*", minWidth: 160 },
    { name: "clienteCpfCnpj", caption: "CPF/CNPJ", width: 150 },
    { name: "origemNumero", caption: "Origem", width: 110 },
    money("total", "Total", 120),
  ];

  constructor(order: PedidoService) {
    super(order, "pedidosVinculados");
  }

  override async crudCreate() {
    // The document's id is awaited while the request is being built, so the call cannot start
    // before the document exists.
    const { pedido } = await this.call(calls.addPedidoVinculado, {
      id: await this.orderId(),
      pedidoVinculado: this.record,
    });
    return { record: pedido as PedidoVinculadoJson };
  }

  /** The other document stands beside the open one from now on. */
  async link(pedidoId: string): Promise<void> {
    // Set first, because crudCreate sends the current record. What comes back is handed to the
    // document's service as a document.
    this.setRecord({ pedidoId });
    const { record } = await this.crudCreate();
    this.order.take(record as PedidoJson);
  }

  override async crudDelete(id = this.record.id) {
    // The server wants the linked document's id, while the caller passes the row's id, so the row
    // is looked up to translate one into the other. If the list has no such row, the current
    // record is used.
    const row = this.list.find((candidate) => candidate.id === id) ?? this.record;
    return this.taken(
      (await this.call(calls.deletePedidoVinculado, { id: this.order.record.id, pedidoVinculadoId: row.pedidoId }))
        .pedido,
    );
  }
}

/** What happened to the lines; nobody writes it. */
export class PedidoAlteracaoService extends BaseService<PedidoAlteracaoJson> {
  /**
   * Extends BaseService directly, so it has neither the routed calls nor the writing helpers of
   * OrderList.
   */
  override findGridColumns: GridColumn[] = [
    { name: "createdAt", caption: "Criado em", type: "datetime", width: 150, onCard: true },
    { name: "tipo", caption: "Tipo", width: 110, onCard: true },
    { name: "referencia", caption: "Referência", width: "*", minWidth: 180, openRecordLink: true, onCard: "title" },
    { name: "quantidade", caption: "Quantidade", type: "number", width: 110, onCard: true },
    { name: "mudanca", caption: "Mudança", width: "*", minWidth: 160, onCard: true },
    { name: "userName", caption: "Usuário", width: 160, onCard: true },
  ];

  constructor(order: PedidoService) {
    super({ parent: order, parentField: "alteracoes" });
  }
}
