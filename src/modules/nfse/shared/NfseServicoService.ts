/*
 * Serves the table of service codes: its columns, search, blank record and import. Listing and
 * saving come from `StandardService`, set up by the options given to the constructor. `codesOf`
 * reads rows through it to complete the lines of a note.
 */
import { ServicoService as calls } from "#schema/nfseservico/nfseservico_calls.js";
import type { ServicoJson } from "#schema/nfseservico/nfseservico_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { StandardService } from "@/modules/tax/shared/StandardService";
import { serviceCodeFields } from "./codeFields";

/** A whole table is read and compared. */
const LONG = 120_000;

/** Codes under which services stand on notes. */
export class NfseServicoService extends StandardService<ServicoJson> {
  constructor() {
    super({
      calls,
      entityKey: "servico",
      filterModule: "nfse_servico",
      fields: serviceCodeFields,
      findGridColumns: [
        ...gridColumns(serviceCodeFields, {
          codigo: { width: 90 },
          nome: { width: "*", minWidth: 300 },
          codigoNacional: { width: 130 },
          "nbs.codigo": { width: 130 },
        }),
        {
          name: "cnaes",
          caption: "CNAEs",
          width: 180,
          // A code may belong to several CNAEs; they are joined with commas, and a row without any
          // shows an empty cell.
          calculateCellValue: ({ cnaes }) => ((cnaes as string[] | undefined) ?? []).join(", "),
        },
      ],
      findFilters: [{ name: "main", label: "Buscar por código, nome ou CNAE", type: "textbox" }],
    });
  }

  override getModel(): ServicoJson {
    return {
      codigo: "",
      nome: "",
      cnaes: [],
      codigoTributacaoMunicipal: "",
      listaNacional: { item: "", subitem: "", desdobroNacional: "", codigoTributacaoNacional: "" },
      nbs: { codigo: "", descricao: "" },
    };
  }

  /**
   * A plain spread would replace the nested groups whole. Merged one by one, an `nbs` with only
   * `codigo` still gets `descricao: ""`, and a missing group comes from the model. Without a
   * record, undefined goes on to the base class.
   */
  override setRecord(record?: ServicoJson): void {
    const model = this.getModel();
    super.setRecord(
      record && {
        ...model,
        ...record,
        listaNacional: { ...model.listaNacional, ...record.listaNacional },
        nbs: { ...model.nbs, ...record.nbs },
      },
    );
  }

  /** Answers the server's report. */
  async importaTabela(arquivoBase64: string, substituirExistente: boolean): Promise<string> {
    // Returns "" when the answer has no report.
    return (await this.call(calls.import, { arquivoBase64, substituirExistente }, { timeout: LONG })).result ?? "";
  }
}
