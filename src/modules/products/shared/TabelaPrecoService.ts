import { TabelaPrecoService as calls } from "#schema/tabelapreco/tabelapreco_calls.js";
import type {
  GetTabelaDoClienteRequestJson,
  PrecoResolvidoJson,
  ResolvePrecosRequestJson,
  TabelaPrecoJson,
} from "#schema/tabelapreco/tabelapreco_pb.js";
import { BaseCrudService } from "@/core/services/BaseCrudService";
import { aplicacaoCaption, baseCaptions } from "../tableCaptions";

/** Price tables, and the prices that a sale charges by them. */
export class TabelaPrecoService extends BaseCrudService<TabelaPrecoJson> {
  constructor() {
    super({
      calls,
      entityKey: "tabelaPreco",
      filterModule: "tabelapreco",
      findGridColumns: [
        { name: "nome", caption: "Nome", width: "*", minWidth: 200 },
        { name: "situacaoCaption", caption: "Situação", width: 110 },
        {
          name: "base",
          caption: "Base",
          width: 160,
          calculateCellValue: ({ base }: TabelaPrecoJson) => baseCaptions[base!] ?? "",
        },
        {
          name: "aplicacao",
          caption: "Aplicação",
          width: 120,
          calculateCellValue: ({ aplicacao }) => aplicacaoCaption(aplicacao),
        },
        {
          name: "clientes",
          caption: "Clientes",
          width: 220,
          allowSorting: false,
          calculateCellValue: ({ clientes = [] }: TabelaPrecoJson) =>
            clientes.map(({ clienteNome }) => clienteNome).join(", "),
        },
        {
          name: "grupos",
          caption: "Grupos",
          width: 220,
          allowSorting: false,
          calculateCellValue: ({ grupos = [] }: TabelaPrecoJson) => grupos.map(({ grupoNome }) => grupoNome).join(", "),
        },
      ],
      findFilters: [{ name: "main", label: "Buscar pelo nome", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): TabelaPrecoJson {
    return {
      nome: "",
      base: "BASE_AVISTA",
      aplicacao: "APLICACAO_AUTOMATICA",
      canal: "CANAL_UNSPECIFIED",
      inativa: false,
      clientes: [],
      grupos: [],
      itens: [],
    };
  }

  override setModel(table: TabelaPrecoJson): void {
    for (const list of ["clientes", "grupos", "itens"] as const) table[list] ??= [];
  }

  /** What each product costs in this sale; a price of 0 leaves the product's own. */
  async resolvePrecos(request: ResolvePrecosRequestJson): Promise<PrecoResolvidoJson[]> {
    return (await this.call(calls.resolvePrecos, request)).precos ?? [];
  }

  /** The table that counts for a customer by itself. */
  getTabelaDoCliente(request: GetTabelaDoClienteRequestJson) {
    return this.call(calls.getTabelaDoCliente, request);
  }
}
