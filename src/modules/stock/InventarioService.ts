/*
 * Keeps inventory lists: reads them, has the server generate their lines, prints them and sends
 * them by e-mail. The head of a list is the record, while its lines go to a separate child service
 * as a raw array that Vue does not make reactive. `setRecord` is where the two are parted, so
 * reading and generating both pass through it to show new lines. `prepareRecord` drops the lines
 * again before a record is sent.
 */
import { InventarioService as calls } from "#schema/inventario/inventario_calls.js";
import type { InventarioItemJson, InventarioJson } from "#schema/inventario/inventario_pb.js";
import type { ReportFormatJson, ResponseJson } from "#schema/report/report_pb.js";
import { markRaw } from "vue";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { type AnyRecord, BaseService, type GridColumn, type ServiceOptions } from "@/core/services/BaseService";
import { OnceKeys } from "@/core/services/once";

/** Tens of thousands of products take their time. */
const LONG_TIMEOUT = 120_000;

/**
 * `unitPrice` starts from the same column and replaces its type, so a change of width here reaches
 * both kinds.
 */
const money = (name: string, caption: string): GridColumn => ({ name, caption, type: "currency", width: 126 });
const unitPrice = (name: string, caption: string): GridColumn => ({ ...money(name, caption), type: "unit-price" });
/**
 * Together with "id", these names make up the empty line in `getModel`. The const assertion keeps
 * them as literal names, not plain strings.
 */
const shown = [
  "produtoNome",
  "codigo",
  "un",
  "quantidade",
  "precoCusto",
  "totalCusto",
  "precoVendaAtacado",
  "totalAtacado",
  "valorUnitario",
  "total",
  "precoVendaAprazo",
  "totalAprazo",
] as const;
/**
 * Differs from `shown` by `produtoId`, which no column displays but which goes with each written
 * line. The order has no effect on the request's meaning, since the names become keys.
 */
const written = [
  "produtoId",
  "produtoNome",
  "codigo",
  "un",
  "quantidade",
  "precoCusto",
  "precoVendaAtacado",
  "valorUnitario",
  "precoVendaAprazo",
  "totalCusto",
  "totalAtacado",
  "total",
  "totalAprazo",
] as const;

/** The product lines of an inventory list. */
export class InventarioItemService extends BaseService<InventarioItemJson> {
  override findGridColumns: GridColumn[] = [
    { name: "produtoNome", caption: "Produto", width: "*", minWidth: 240 },
    { name: "codigo", caption: "Código", width: 90 },
    { name: "un", caption: "UN", width: 56 },
    { name: "quantidade", caption: "Quantidade", type: "number", width: 104, decimals: 4 },
    unitPrice("precoCusto", "Custo Unitário"),
    money("totalCusto", "Custo Total"),
    unitPrice("precoVendaAtacado", "Preço Atacado"),
    money("totalAtacado", "Atacado Total"),
    unitPrice("valorUnitario", "Valor Unitário"),
    money("total", "Total a Vista"),
    unitPrice("precoVendaAprazo", "Preço a Prazo"),
    money("totalAprazo", "Prazo Total"),
  ];

  /**
   * The class fields, such as the columns, are assigned when `super` returns, so the first record
   * is set after that and not by way of the options.
   */
  constructor(options: ServiceOptions) {
    super(options);
    this.setRecord();
  }

  override getModel(): InventarioItemJson {
    // Each name gets null, so the keys exist from the start even where a line has no value yet.
    return Object.fromEntries(["id", ...shown].map((name) => [name, null]));
  }

  /** What of a line is written to the server. */
  getMutationParams(line: InventarioItemJson): InventarioItemJson {
    return Object.fromEntries(written.map((name) => [name, line[name]]));
  }
}

/** Inventory lists. Their lines stand beside the record: nobody edits them, and there may be tens of thousands. */
export class InventarioService extends BaseCrudService<InventarioJson> {
  readonly itensSchema: InventarioItemService;
  /**
   * One instance serves the whole life of the service, so separate calls of `enviaPorEmail` go to
   * the same keeper of keys.
   */
  private readonly once = new OnceKeys();

  constructor() {
    super({
      calls,
      entityKey: "inventario",
      filterModule: "inventario",
      findGridColumns: [
        { name: "data", caption: "Data", type: "date", width: 110, openRecordLink: true },
        { name: "descricao", caption: "Descrição", width: "*", minWidth: 200 },
        {
          name: "estoqueNome",
          caption: "Local",
          width: 150,
          calculateCellValue: ({ estoqueNome }) => estoqueNome || "Todos",
        },
        {
          name: "categoriaNome",
          caption: "Categoria",
          width: 170,
          calculateCellValue: ({ categoriaNome }) => categoriaNome || "Todas",
        },
        { name: "totalItens", caption: "Produtos", width: 100, alignment: "right" },
        money("totalCusto", "Custo Total"),
        money("total", "Total a Vista"),
        { name: "geradoEm", caption: "Gerado em", type: "datetime", format: "dd/MM/yyyy HH:mm", width: 142 },
      ],
      findFilters: [{ name: "main", label: "Consulta por descrição, local ou categoria", type: "textbox" }],
    });
    // No `parentField` is given, unlike a child whose lines live inside the record, so `setRecord`
    // below has to hand over the list itself.
    this.itensSchema = new InventarioItemService({ parent: this });
    this.setRecord();
  }

  override getModel(): InventarioJson {
    return { data: new Date().toISOString(), descricao: "", estoqueId: "", categoriaId: "" };
  }

  /**
   * Parts the lines from the head. Say list "7" is open with 20,000 lines and the screen sets a
   * copy with the same `geradoEm` and no `itens`: `isSame` is true, and the lines stay. After a
   * new generation `geradoEm` differs, so the list is replaced even by an empty one. The test for
   * `itensSchema` covers calls made before the constructor has created it.
   */
  override setRecord(record?: InventarioJson | null): void {
    const { itens = [], ...head } = record ?? {};
    // Compared before `super.setRecord`, which replaces the record that this looks at. A record
    // without an id is not the same as any other, so a new list starts without lines.
    const isSame = Boolean(head.id) && head.id === this.record.id && head.geradoEm === this.record.geradoEm;
    // For null or undefined this passes on that very value and not the empty `head`, so the base
    // class can tell "no record" from a record without fields.
    super.setRecord(record && head);
    // Keep the items when the screen sets the same record again, whose copy has none.
    if (this.itensSchema && (itens.length || !isSame)) this.itensSchema.list = markRaw(itens);
  }

  /**
   * The lines can be very many and are not edited here, so they are taken out of what is sent.
   */
  override prepareRecord({ itens: _, ...head }: InventarioJson): AnyRecord {
    return head;
  }

  override async crudListByIds(ids: string[]): Promise<InventarioJson[]> {
    // One id is read through `get` with the long timeout, as its lines may come along. Other
    // counts of ids, zero included, are left to the base class.
    if (ids.length !== 1) return super.crudListByIds(ids);
    const { inventario } = await this.call(calls.get, { id: ids[0] }, { skipDedup: true, timeout: LONG_TIMEOUT });
    return inventario ? [inventario] : [];
  }

  async gerar(id = this.record.id): Promise<InventarioJson> {
    const { inventario } = await this.call(calls.gerar, { id }, { timeout: LONG_TIMEOUT });
    // Generating may take long, and another list may have been opened meanwhile. Its record is
    // then left alone, and the method returns that open record, not the generated one.
    if (id === this.record.id) this.setRecord(inventario);
    return this.record;
  }

  async imprimir(id = this.record.id): Promise<ResponseJson> {
    // Without a response in the answer the caller gets an empty object, so its fields can be read
    // without a test for undefined.
    return (await this.call(calls.imprimir, { id }, { timeout: LONG_TIMEOUT })).response ?? {};
  }

  async enviaPorEmail(
    email: string,
    format: ReportFormatJson,
    subject = "",
    recipientName = "",
    integrationId = "",
  ): Promise<void> {
    const request = { id: this.record.id, email, format, subject, recipientName, integrationId };
    // The key is asked for with the whole request as text, so another address, format or subject
    // counts as another message, while the same request repeated gives the same text.
    const once = this.once.ofMessage("mail", JSON.stringify(request));
    await this.call(calls.enviaPorEmail, request, { timeout: LONG_TIMEOUT, once });
  }
}
