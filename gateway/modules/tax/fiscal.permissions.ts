/*
 * Declares the fiscal area's resources for the permission system, each with the name and
 * description shown to people.
 */
import type { PermissionModule } from "../../core/permissions.ts";

/**
 * The keys identify the resources, so changing one detaches whatever refers to it. Only the
 * dashboard lists its own actions, limited to consulting.
 */
const module: PermissionModule = {
  name: "Fiscal",
  resources: {
    "fiscal.tributacao": { name: "Tributações", description: "Regras de impostos a que produtos e categorias apontam" },
    "fiscal.cfop": { name: "CFOP", description: "Códigos das operações e como as compras entram" },
    "fiscal.ncm": { name: "NCM", description: "Códigos das mercadorias e a carga de impostos no preço" },
    "fiscal.emitente": { name: "Emitentes", description: "Empresas que emitem documentos fiscais" },
    "fiscal.sped": { name: "SPED Fiscal", description: "Arquivos mensais para o contador" },
    "fiscal.sngpc": { name: "SNGPC", description: "Medicamentos controlados e o que vai à ANVISA" },
    "fiscal.dashboard": {
      name: "Painel de DF-e",
      description: "Números das notas emitidas",
      actions: { consulta: "Consultar" },
    },
  },
};
export default module;
