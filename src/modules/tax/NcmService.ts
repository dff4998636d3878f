import { NcmService as calls } from "#schema/ncm/ncm_calls.js";
import type { ConsultarIbptResponseJson, NcmJson, SincronizaTabelaOficialResponseJson } from "#schema/ncm/ncm_pb.js";
import { gridColumns } from "@/core/fields/columns";
import type { ImportAnswer, ImportPart } from "@/core/kit/records/importTable";
import { readReport } from "./shared/importReport";
import { StandardService } from "./shared/StandardService";
import { ncmFields } from "./shared/tableFields";

/** The whole table is compared with the official one. */
const LONG = 120_000;

export class NcmService extends StandardService<NcmJson> {
  constructor() {
    super({
      calls,
      entityKey: "ncm",
      filterModule: "ncm",
      fields: ncmFields,
      findGridColumns: [
        ...gridColumns(ncmFields, {
          codigo: { width: 110 },
          descricao: { width: "*", minWidth: 260 },
          aliquotaFederal: { width: 100 },
          aliquotaFederalImportados: { width: 150 },
          aliquotaEstadual: { width: 100 },
          fimVirgencia: { width: 140 },
        }),
        {
          name: "descontinuado",
          caption: "Situação",
          width: 110,
          calculateCellValue: ({ descontinuado }) => (descontinuado ? "Revogado" : "Vigente"),
        },
      ],
      findFilters: [{ name: "main", label: "Buscar por código ou descrição", type: "textbox" }],
    });
  }

  override getModel(): NcmJson {
    return {
      codigo: "",
      descricao: "",
      aliquotaFederal: 0,
      aliquotaFederalImportados: 0,
      aliquotaEstadual: 0,
      aliquotaMunicipal: 0,
      cests: [],
    };
  }

  /** Nothing where the server has no data for the code. */
  async consultarIbpt(codigo: string): Promise<ConsultarIbptResponseJson | undefined> {
    const answer = await this.call(calls.consultarIbpt, { codigo });
    return Object.values(answer ?? {}).some((value) => value != null && value !== "") ? answer : undefined;
  }

  sincronizaTabelaOficial(): Promise<SincronizaTabelaOficialResponseJson> {
    return this.call(calls.sincronizaTabelaOficial, {}, { timeout: LONG });
  }

  /** Sends some lines of a file: of the table itself, of its rates, or of the codes for tax substitution. */
  async importa(kind: "tabela" | "ibpt" | "cest", { text }: ImportPart): Promise<ImportAnswer> {
    const call = { tabela: calls.importaTabela, ibpt: calls.importaTabelaIbpt, cest: calls.importaTabelaCest }[kind];
    return readReport((await this.call(call, { fileString: text }, { timeout: LONG })).result ?? "");
  }
}
