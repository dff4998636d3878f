import { MarketplaceService as listings } from "#schema/marketplace/marketplace_calls.js";
import { ProdutoService as calls } from "#schema/produto/service_calls.js";
import type { ComposicaoItemJson, ProdutoJson } from "#schema/produto/produto_pb.js";
import type {
  AjustarEstoqueRequestJson,
  AlteracoesConjuntasRequestJson,
  ExportProductsRequestJson,
  GerarArquivoBalancaRequestJson,
  ImportRequestJson,
} from "#schema/produto/service_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { insisting } from "@/core/dialogs/answering";
import { getBase64 } from "@/core/format/files";
import { formataNumero } from "@/core/format/numbers";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import type { AnyRecord, GridColumn, ListParams } from "@/core/services/BaseService";
import type { OnceKey } from "@/core/services/once";
import { getSelectedAiIntegrationId } from "@/modules/ai/shared/aiSelection";
import { photoCell, stockCell } from "../cells";
import { maisUmaVez } from "../dialogs/bulkChange";
import { productListRequest, type ProductFilter, type ProductListOptions } from "../listRequest";
import { type ListedProduct, textoAnuncios, withListings } from "./marketplace";
import { ProdutoMediaService } from "../ProdutoMediaService";
import { newProduct, normalizeProduct } from "../record";
import { productFields } from "./fields";

export { custoComMargem } from "./costs";
export { htmlLocalizacaoEstoque } from "./stockPlace";

/** Files and changes of thousands of products take their time. */
const LONG_TIMEOUT = 5 * 60_000;
const DIRECTION_KEY = "produtoOrderByDirection";

const columns: GridColumn[] = [
  { name: "foto", caption: "", width: 56, allowSorting: false, cellTemplate: (_cell, { data }) => photoCell(data) },
  ...gridColumns(productFields, {
    nome: { width: "*", minWidth: 260 },
    codigoProduto: { caption: "Código", width: 90 },
    codigoBarra: { width: 140 },
    categoriaNome: { width: 130 },
    valorUnitario: { width: 160 },
    quantidadeEstoqueTotal: { width: 140, onCard: true, cellTemplate: (_cell, { data }) => stockCell(data) },
    un: { caption: "Un.", width: 60 },
    fabricanteNome: { width: 180, visible: false },
    precoVendaAprazo: { width: 160, visible: false },
    precoVendaAtacado: { width: 170, visible: false },
    precoCusto: { width: 130, visible: false },
    quantidadeMinima: {
      width: 130,
      visible: false,
      calculateCellValue: ({ quantidadeMinima }) => formataNumero(quantidadeMinima),
    },
    ncm: { width: 100, visible: false },
    situacao: { width: 100, visible: false },
  }),
  {
    name: "marketplaceListings",
    caption: "Anúncios",
    width: 150,
    visible: false,
    allowSorting: false,
    calculateCellValue: textoAnuncios,
  },
];

interface MovementOptions {
  page?: number;
  tipo?: string;
  origem?: string;
  /** One of the product's variations alone. */
  variacaoId?: string;
  /** A unit's serial number. */
  serie?: string;
}

function rememberDirection(direction = ""): void {
  try {
    localStorage.setItem(DIRECTION_KEY, direction);
  } catch {
    // Without storage the list starts in its usual order next time.
  }
}

/** The product register, for its own screen and for everybody who chooses, sells, buys or counts products. */
export class ProdutoService extends BaseCrudService<ProdutoJson> {
  /** Left out of the history, which tells the same of the price and of each location already. */
  readonly historyTexts = { historicoPreco: "", estoquesList: "" };
  readonly getReportConfig = () => [{ grpcReportCategory: "produto_relatorios" }];
  readonly mediaSchema: ProdutoMediaService;

  constructor() {
    super({
      calls,
      entityKey: "produto",
      filterModule: "produto",
      fields: productFields,
      findGridColumns: columns,
      findFilters: [{ name: "main", label: "Buscar nome, código, código de barras ou referência", type: "textbox" }],
    });
    this.mediaSchema = new ProdutoMediaService(this);
    this.setRecord();
  }

  override getModel(): ProdutoJson {
    return newProduct();
  }

  override setRecord(record?: ProdutoJson | null): void {
    super.setRecord(record && Object.keys(record).length ? normalizeProduct(record) : undefined);
  }

  /** Creates the product, with its initial stock if one was typed. */
  override async crudCreate(record: ProdutoJson = this.record): Promise<{ record: ProdutoJson }> {
    const quantidadeInicial = Number(record.quantidadeEstoqueTotal);
    if (!quantidadeInicial) return super.crudCreate(record);
    this.sanitizeIntFields(record);
    const answer = await this.call(calls.create, { produto: this.prepareRecord(record), quantidadeInicial });
    this.setRecord(answer.produto);
    return { record: this.record };
  }

  /** Something like this one: codes, stock, history and variations stay with their owner. */
  override cloneRecord(): void {
    super.cloneRecord();
    const { variation } = newProduct();
    Object.assign(this.record, {
      codigoProduto: "",
      codigoBarra: "",
      codes: [],
      quantidadeEstoqueTotal: 0,
      estoques: {},
      estoquesList: [],
      localizacoes: [],
      custoMedio: 0,
      historicoPreco: [],
      variation,
      variations: {},
      media: [],
      primaryMedia: undefined,
      ...(this.record.ecommerce && { ecommerce: { ...this.record.ecommerce, slug: "" } }),
    });
    this.selectChildrenData();
  }

  /** Takes a bare filter too, as the register screen hands it over. */
  override async crudList(
    options: ProductListOptions | ProductFilter | ListParams = {},
    page?: number,
  ): Promise<ListedProduct[]> {
    const request = productListRequest(options as ProductListOptions, page);
    rememberDirection(request.orderByDirection);
    try {
      const { produtoList = [] } = await this.call(calls.list, request);
      return await withListings(
        produtoList,
        (key) => this.appStore?.hasPermission(key) ?? false,
        async (produtoIds) => (await this.call(listings.list, { produtoIds })).listingList ?? [],
      );
    } catch (failure) {
      console.error("Erro ao listar produtos:", failure);
      throw failure;
    }
  }

  /** The product's stock movements, with those of its variations. */
  async getMovimentacaoProduto(
    { page = 1, tipo, origem, variacaoId, serie }: MovementOptions = {},
    { id = "", variations = {} }: ProdutoJson = this.record,
  ) {
    const family = Object.values(variations).flatMap((variation) => variation.id || []);
    const answer = await this.call(calls.getMovimentacaoEstoque, {
      filter: { limit: 50, page, ...(serie && { conditions: [{ fieldName: "serial.serialNumbers", value: serie }] }) },
      ...(variacaoId ? { produtoId: variacaoId } : family.length ? { produtoIds: [id, ...family] } : { produtoId: id }),
      ...(tipo && { tipoMovimento: tipo }),
      ...(origem && { origem }),
    });
    return answer.movimentoList ?? [];
  }

  /** Changes these members of a product, whichever one is open. */
  async changeProduct(id: string, produto: ProdutoJson): Promise<ProdutoJson> {
    const updateMask = { paths: Object.keys(produto) };
    return (await this.call(calls.update, { id, produto, updateMask }, { skipDedup: true })).produto!;
  }

  ajustaEstoque(request: AjustarEstoqueRequestJson, once?: OnceKey) {
    return this.call(calls.ajustarEstoque, request, { once });
  }

  /** Stock of the product in every company of the group. */
  async getEstoqueGrupo(id: string) {
    return (await this.call(calls.getEstoqueGrupo, { id })).empresas ?? [];
  }

  async alteraProdutos(changes: AlteracoesConjuntasRequestJson, once: OnceKey) {
    const record = await insisting("PRECO_ALTERADO", maisUmaVez, (maisUma) =>
      this.call(calls.alteracoesConjuntas, { ...changes, maisUma }, { timeout: LONG_TIMEOUT, once }),
    );
    return { record };
  }

  /** The file whose prices are the shop's own, though near its costs, as its reader has said: it comes in several parts. */
  private ownPrices?: string;

  async importaPorArquivo(
    fileString: string,
    fileName: string,
    options: Omit<ImportRequestJson, "fileString" | "fileName"> = {},
    once?: OnceKey,
  ) {
    const flags = {
      importCategoria: true,
      importFabricante: true,
      updateIfExists: false,
      overwriteIfExists: false,
      validateOnly: false,
    };
    try {
      const question = { title: "Lista de um fornecedor?", yes: "São os meus preços de venda" };
      return await insisting("PRECO_DE_CUSTO", question, (insists) => {
        if (insists) this.ownPrices = fileName;
        const vendePeloCusto = this.ownPrices === fileName;
        const request = { fileString, fileName, ...flags, ...options, vendePeloCusto };
        return this.call(calls.import, request, { timeout: LONG_TIMEOUT, once });
      });
    } catch (failure) {
      console.error("Erro ao importar produtos:", failure);
      throw new Error((failure as Error).message, { cause: failure });
    }
  }

  async exportaProdutos(request: ExportProductsRequestJson) {
    return (await this.call(calls.export, request, { timeout: LONG_TIMEOUT })).export ?? {};
  }

  geraArquivoBalanca(request: GerarArquivoBalancaRequestJson) {
    return this.call(calls.gerarArquivoBalanca, request, { timeout: LONG_TIMEOUT });
  }

  // --- Help with filling a product

  async leFotoComIa(photo: File, aiIntegrationId = getSelectedAiIntegrationId()) {
    const request = { imagem: await getBase64(photo), mimeType: photo.type, aiIntegrationId };
    const { produto = {}, avisos = [] } = await this.call(calls.leFotoIa, request, { timeout: LONG_TIMEOUT });
    return { produto, avisos };
  }

  async consultaDadosPublicos({ codigoBarra = "", nome = "" }: { codigoBarra?: string; nome?: string }) {
    return (
      (await this.call(calls.consultaDadosPublicos, { codigoBarra, nome: codigoBarra ? "" : nome })).produtos ?? []
    );
  }

  async sugereFiscalComIa(request: { ids?: string[]; produto?: ProdutoJson; aiIntegrationId?: string }) {
    return (
      (
        await this.call(
          calls.sugereFiscalIa,
          { aiIntegrationId: getSelectedAiIntegrationId(), ...request },
          { timeout: LONG_TIMEOUT },
        )
      ).sugestoes ?? []
    );
  }

  geraSeoComIa(request: { id: string; additionalInstructions?: string; aiIntegrationId?: string }) {
    return this.call(
      calls.generateSeoMeta,
      { aiIntegrationId: getSelectedAiIntegrationId(), ...request },
      { timeout: LONG_TIMEOUT },
    );
  }

  /** What a part costs is sent where somebody typed it: the cost may have followed its product since the record was read. */
  override prepareRecord(product: ProdutoJson): AnyRecord {
    const { id, composicao: received = [] } = this.receivedRecord;
    if (!id || id !== product.id) return product;
    const costs = new Map(received.map((part) => [part.id, part.valorUnitario]));
    const withoutKnown = (part: ComposicaoItemJson) =>
      costs.get(part.id) === part.valorUnitario ? { ...part, valorUnitario: undefined } : part;
    return { ...product, composicao: product.composicao?.map(withoutKnown) };
  }

  override mapRecord(record: AnyRecord): ProdutoJson {
    return record as ProdutoJson;
  }
}
