/*
 * Declares the fiscal resources that rights are given on, as plain data. A key is the first part
 * of a demanded right, as in "fiscal.nfe.consulta", so whoever renames one must change the demands
 * too.
 */
import type { PermissionModule } from "../../core/permissions.ts";

/**
 * Shared by NF-e and NFC-e: an action added here appears under both.
 */
const issuing = { emite: "Autorizar na SEFAZ", cancela: "Cancelar" };

const module: PermissionModule = {
  name: "Fiscal",
  resources: {
    "fiscal.nfe": { name: "NF-e", description: "Notas emitidas para empresas e pessoas", further: issuing },
    "fiscal.nfce": { name: "NFC-e", description: "Notas de venda no balcão", further: issuing },
    "fiscal.inutilizacao": { name: "Inutilizações", description: "Números que nenhuma nota vai ter" },
    "fiscal.cce": {
      name: "Carta de correção",
      description: "Correções de NF-e já autorizadas",
      further: { emite: "Enviar à SEFAZ" },
    },
    "fiscal.nfe_entrada": {
      name: "NF-e de entrada",
      description: "Notas que fornecedores emitiram para a empresa",
      further: { aceita: "Aceitar e rejeitar" },
    },
  },
};
export default module;
