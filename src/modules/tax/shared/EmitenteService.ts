import { EmitenteService as calls } from "#schema/dfe/emitente_calls.js";
import type { EmitenteJson } from "#schema/dfe/emitente_pb.js";
import { taxRegimes } from "@/core/config/taxRegimes";
import { gridColumns } from "@/core/fields/columns";
import { type Fields, OF } from "@/core/fields/fields";
import { formatDocument } from "@/core/format/text";
import { BaseCrudService } from "@/core/services/BaseCrudService";

export const issuerFields = {
  [OF]: "dfe.Emitente",
  razaoSocial: { caption: "Razão social" },
  nomeFantasia: { caption: "Nome fantasia" },
  cnpj: { caption: "CNPJ", show: formatDocument },
  inscricaoEstadual: { caption: "Inscrição estadual" },
  inscricaoMunicipal: { caption: "Inscrição municipal" },
  regimeTributario: {
    caption: "Regime tributário",
    options: taxRegimes.map(({ value, text }) => ({ value, label: text })),
  },
  cidade: { caption: "Cidade" },
  uf: { caption: "UF" },
  email: { caption: "E-mail" },
  nfeHabilitado: { caption: "NF-e", type: "boolean" },
  nfceHabilitado: { caption: "NFC-e", type: "boolean" },
  nfseHabilitado: { caption: "NFS-e", type: "boolean" },
  mdfeHabilitado: { caption: "MDF-e", type: "boolean" },
  cteHabilitado: { caption: "CT-e", type: "boolean" },
  obs: { caption: "Observações" },
} satisfies Fields<EmitenteJson>;

export class EmitenteService extends BaseCrudService<EmitenteJson> {
  constructor() {
    super({
      calls,
      entityKey: "emitente",
      filterModule: "emitente",
      fields: issuerFields,
      findGridColumns: gridColumns(issuerFields, {
        razaoSocial: { width: "*", minWidth: 260 },
        cnpj: { width: 170 },
        regimeTributario: { width: 240 },
        cidade: { width: 180 },
        uf: { width: 70 },
      }),
      findFilters: [{ name: "main", label: "Buscar por nome, CNPJ ou cidade", type: "textbox" }],
    });
    this.setRecord();
  }

  override getModel(): EmitenteJson {
    return {
      razaoSocial: "",
      cnpj: "",
      regimeTributario: "SIMPLES",
      pais: "Brasil",
      codigoPais: "1058",
      nfeHabilitado: true,
      cnaePrincipal: {},
      cnaeSecundarios: [],
    };
  }
}
