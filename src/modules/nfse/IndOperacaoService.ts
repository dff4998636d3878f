/*
 * Connects the table of operation indicators to the generic StandardService: the constructor hands
 * over the server calls, fields, grid columns and search filter that the base class works with.
 * Two methods add to this through the inherited call, one reading a single indicator by its code
 * and one importing the whole table from a file.
 */
import { IndOperacaoService as calls } from "#schema/nfseindoperacao/nfseindoperacao_calls.js";
import type { IndOperacaoJson } from "#schema/nfseindoperacao/nfseindoperacao_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { StandardService } from "@/modules/tax/shared/StandardService";
import { indicatorFields } from "./shared/codeFields";

/**
 * Time limit for the import alone; other calls keep the default one.
 */
const LONG = 120_000;

export class IndOperacaoService extends StandardService<IndOperacaoJson> {
  constructor() {
    super({
      calls,
      entityKey: "indOperacao",
      filterModule: "nfse_indicador",
      fields: indicatorFields,
      findGridColumns: gridColumns(indicatorFields, {
        codigoIndop: { width: 100 },
        descricao: { width: "*", minWidth: 300 },
        localFornecimento: { width: 280 },
      }),
      findFilters: [{ name: "main", label: "Buscar por código ou descrição", type: "textbox" }],
    });
  }

  override getModel(): IndOperacaoJson {
    return { codigoIndop: "", descricao: "", localFornecimento: "" };
  }

  async getByCodigo(codigoIndop: string): Promise<IndOperacaoJson | undefined> {
    // The server takes the code as id, and the request's path needs an id.
    return (await this.call(calls.get, { id: codigoIndop, codigoIndop })).indOperacao;
  }

  /**
   * Takes the file's content as base64 text and returns the server's result text, or an empty
   * string when there is none.
   */
  async importaTabela(arquivoBase64: string): Promise<string> {
    return (await this.call(calls.import, { arquivoBase64 }, { timeout: LONG })).result ?? "";
  }
}
