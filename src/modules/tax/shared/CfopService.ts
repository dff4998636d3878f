import { CfopService as calls } from "#schema/cfop/cfop_calls.js";
import type {
  CfopJson,
  FindByOperacaoResponse_CfopValidoJson,
  ImportaTabelaResponseJson,
} from "#schema/cfop/cfop_pb.js";
import { operations } from "./cfops";
import { StandardService } from "./StandardService";
import { cfopFields } from "./tableFields";

const operationText = (value: unknown) => operations.find((operation) => operation.value === value)?.text ?? "";
const members = ["id", "createdAt", ...Object.keys(cfopFields)];

export class CfopService extends StandardService<CfopJson> {
  constructor() {
    super({
      calls,
      entityKey: "cfop",
      filterModule: "cfop",
      fields: cfopFields,
      findGridColumns: [
        { name: "codigo", caption: "Código", width: 90 },
        {
          name: "tipoOperacao",
          caption: "Tipo Operação",
          width: 140,
          calculateCellValue: ({ tipoOperacao }) => operationText(tipoOperacao),
        },
        { name: "foraDoEstado", caption: "Fora do estado?", width: "30px", minWidth: 130, type: "boolean" },
        { name: "descricao", caption: "Descrição", minWidth: 300 },
      ],
      findFilters: [],
      failureTexts: { update: "Erro ao atualizar CFOP:" },
    });
  }

  override getModel(): CfopJson {
    return Object.fromEntries(members.map((member) => [member, null])) as CfopJson;
  }

  importaTabelaCfop(fileString: string): Promise<ImportaTabelaResponseJson> {
    return this.call(calls.importaTabela, { fileString });
  }

  async findByOperacao(operacao: string): Promise<FindByOperacaoResponse_CfopValidoJson[]> {
    return (await this.call(calls.findByOperacao, { tipoOperacao: operacao })).cfopList ?? [];
  }
}
