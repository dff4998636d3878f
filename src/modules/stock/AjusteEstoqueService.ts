import { AjusteEstoqueService as calls } from "#schema/ajusteestoque/ajuste_estoque_calls.js";
import type {
  AjusteEstoqueJson,
  AjusteEstoqueResponseJson,
  CategoriaJson,
  PedidoEmAbertoJson,
  PedidosEmAbertoRequestJson,
  ProdutoJson,
} from "#schema/ajusteestoque/ajuste_estoque_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { statusBadgeHtml } from "@/core/format/html";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { type AnyRecord, BaseService, type GridColumn, type ServiceOptions } from "@/core/services/BaseService";
import { errorRecord, hasErrorCode } from "@/core/services/errors";
import { newUuid } from "@/core/services/records";
import { adjustmentFields } from "./shared/documentFields";

export const isFinished = ({ situacao }: AjusteEstoqueJson): boolean => situacao === "SITUACAO_FINALIZADO";
export const adjustmentBadge = (adjustment: AjusteEstoqueJson): string =>
  isFinished(adjustment) ? statusBadgeHtml("Finalizado", "success") : statusBadgeHtml("Em contagem", "warning");

const columns = gridColumns(adjustmentFields, {
  situacao: { width: 120, cellTemplate: (_cell, { data }) => adjustmentBadge(data) },
  numero: { width: 80, alignment: "right" },
  createdAt: { format: "dd/MM/yyyy HH:mm", width: 142 },
  motivo: { width: "*", minWidth: 200 },
  estoqueNome: { width: 150 },
  totalContados: {
    width: 110,
    alignment: "right",
    calculateCellValue: ({ totalContados = 0, totalProdutos = 0 }) => `${totalContados} de ${totalProdutos}`,
  },
  valorDiferenca: { width: 150 },
  usuarioNome: { width: 150 },
});

/** The categories whose products are to be counted. A category can only be added. */
export class AjusteEstoqueCategoriaService extends BaseService<CategoriaJson> {
  /** Runs a step on the adjustment; the screen replaces this, to store a new adjustment first. */
  stored = <R>(step: () => Promise<R>): Promise<R> => step();

  override findGridColumns: GridColumn[] = [
    { name: "createdAt", caption: "Criado em", type: "datetime", width: 170 },
    { name: "categoriaNome", caption: "Categoria", width: "*" },
  ];

  constructor(options: ServiceOptions) {
    super(options);
    this.setRecord();
  }

  override getModel(): CategoriaJson {
    return {
      id: null,
      createdAt: null,
      updatedAt: null,
      categoriaNome: null,
      categoriaId: null,
    } as unknown as CategoriaJson;
  }

  override async crudCreate() {
    const { categoriaId, categoriaNome } = this.record;
    const typed = this.record;
    try {
      return await this.stored(async () => {
        const { ajusteEstoque } =
          (await this.call(calls.addCategoria, {
            ajusteId: this.parent!.record.id,
            categoria: { categoriaId, categoriaNome },
          })) ?? {};
        if (!ajusteEstoque) throw errorRecord("Resposta inválida do servidor");
        this.parent!.mergeRecord(ajusteEstoque);
        return { record: ajusteEstoque.categorias?.find((line) => line.categoriaId === categoriaId) ?? typed };
      });
    } catch (failure) {
      console.error("Erro ao adicionar categoria:", failure);
      throw failure;
    }
  }

  /** Every save adds: the server has no other operation for these lines. */
  override async save() {
    const result = await this.crudCreate();
    this.isNewRecord = false;
    this.setRecord(result.record);
    return result;
  }
}

/** Replaces changed lines in their places, and appends new ones. */
function withChanged(lines: readonly ProdutoJson[] = [], changed: readonly ProdutoJson[] = []): ProdutoJson[] {
  const news = new Map(changed.map((line) => [line.id, line]));
  const known = new Set(lines.map(({ id }) => id));
  return [...lines.map((line) => news.get(line.id) ?? line), ...changed.filter(({ id }) => !known.has(id))];
}

/** Counts of what lies in a stock location. What differs from the balance of that moment is booked when one is finalised. */
export class AjusteEstoqueService extends BaseCrudService<AjusteEstoqueJson> {
  readonly categoriasSchema: AjusteEstoqueCategoriaService;

  constructor() {
    super({
      calls,
      entityKey: "ajusteEstoque",
      filterModule: "ajusteestoque",
      fields: adjustmentFields,
      findGridColumns: columns,
      findFilters: [
        { name: "main", label: "Consulta por motivo ou número", type: "textbox" },
        {
          name: "situacao",
          label: "Situação",
          type: "combobox",
          default: "",
          options: [
            { text: "Todos", value: "" },
            { text: "Em contagem", value: "SITUACAO_PENDENTE" },
            { text: "Finalizados", value: "SITUACAO_FINALIZADO" },
          ],
        },
      ],
    });
    this.categoriasSchema = new AjusteEstoqueCategoriaService({ parent: this, parentField: "categorias" });
    this.setRecord();
  }

  override getModel(): AjusteEstoqueJson {
    return { motivo: "", estoqueId: "", categorias: [], produtos: [] };
  }

  override setModel(adjustment: AjusteEstoqueJson): void {
    adjustment.categorias ??= [];
    adjustment.produtos ??= [];
  }

  /** Lists come without the lines, so one adjustment is read on its own. */
  override async crudListByIds(ids: string[]): Promise<AjusteEstoqueJson[]> {
    if (ids.length !== 1) return super.crudListByIds(ids);
    const { ajusteEstoque } = await this.call(calls.get, { id: ids[0] }, { skipDedup: true });
    return ajusteEstoque ? [ajusteEstoque] : [];
  }

  /** Takes over the server's answer; what was typed into the header meanwhile stays, and so do lines that did not change. */
  private take({ ajusteEstoque, parcial }: AjusteEstoqueResponseJson): AjusteEstoqueJson {
    if (!ajusteEstoque) throw errorRecord("Resposta inválida do servidor");
    if (ajusteEstoque.id !== this.record.id) return ajusteEstoque;
    const whole = parcial
      ? { ...ajusteEstoque, produtos: withChanged(this.record.produtos, ajusteEstoque.produtos) }
      : ajusteEstoque;
    this.mergeRecord(whole);
    return whole;
  }

  /** The revision that is shown here: the server answers only the lines that changed since. */
  private known(ajusteId?: string): number | undefined {
    return ajusteId === this.record.id ? this.record.revisao : undefined;
  }

  /** Adds a count; without a quantity, a product that is still to count. The same product adds up. */
  async addProduto(produto: ProdutoJson, ajusteId = this.record.id): Promise<AjusteEstoqueJson> {
    const request = { ajusteId, produto: { ...produto, id: produto.id || newUuid() }, revisao: this.known(ajusteId) };
    return this.take(await this.call(calls.addProduto, request, { skipDedup: true }));
  }

  async updateProduto(
    itemId: string,
    { quantidade, obs, serial, contadoEm }: ProdutoJson,
    ajusteId = this.record.id,
  ): Promise<AjusteEstoqueJson> {
    const produto = { quantidade, obs, ...(serial && { serial }), ...(contadoEm && { contadoEm }) };
    return this.take(
      await this.call(
        calls.updateProduto,
        { ajusteId, itemId, produto, revisao: this.known(ajusteId) },
        { skipDedup: true },
      ),
    );
  }

  async deleteProduto(itemId: string, ajusteId = this.record.id): Promise<AjusteEstoqueJson> {
    return this.take(await this.call(calls.deleteProduto, { ajusteId, itemId }));
  }

  /** Open orders whose goods may have been counted: of this adjustment, or of one product. */
  async pedidosEmAberto(of: PedidosEmAbertoRequestJson = { ajusteId: this.record.id }): Promise<PedidoEmAbertoJson[]> {
    return (await this.call(calls.pedidosEmAberto, of, { skipDedup: true })).pedidos ?? [];
  }

  async marcaPedidos(pedidos: string[]): Promise<AjusteEstoqueJson> {
    return this.take(await this.call(calls.marcaPedidos, { ajusteId: this.record.id, pedidos }, { skipDedup: true }));
  }

  /** Books the differences, and answers what could not be booked, and what has to be reported. Asked again, it changes nothing. */
  async finalizaAjuste(
    ajusteId = this.record.id,
  ): Promise<AjusteEstoqueJson & { avisos: string[]; controladosEmFalta?: string[] }> {
    try {
      const { fields, updatedAt, valorDiferenca, recontagens } = this.record;
      const shown = { fields, updatedAt, valorDiferenca, recontagens };
      const answer = await this.call(calls.finalizaAjuste, { ajusteId, shown }, { timeout: 120_000 });
      const { avisos = [], controladosEmFalta } = answer;
      return { ...this.take(answer), avisos, controladosEmFalta };
    } catch (failure) {
      // The answer was lost: the adjustment may be finalised all the same.
      const now = hasErrorCode(failure, "NO_RESPONSE") && (await this.atualiza().catch(() => undefined));
      if (now && now.id === ajusteId && isFinished(now)) return { ...now, avisos: [] };
      throw failure;
    }
  }

  async atualiza(): Promise<AjusteEstoqueJson> {
    return this.take(await this.call(calls.get, { id: this.record.id }, { skipDedup: true }));
  }

  override prepareRecord({ produtos: _1, categorias: _2, ...header }: AjusteEstoqueJson): AnyRecord {
    return header;
  }
}
