/*
 * Declares, as plain data, the resources of the sales module on which permissions can be given:
 * each key identifies a resource, and its name and description are Portuguese texts that explain
 * it.
 */
import type { PermissionModule } from "../../core/permissions.ts";

const module: PermissionModule = {
  name: "Vendas",
  resources: {
    "vendas.pdv": {
      name: "Ponto de venda",
      description: "Vender no caixa. Itens e pagamentos seguem os direitos de Pedidos",
    },
    "vendas.mesa": { name: "Mesas e cartões de consumo", description: "Abrir, transferir, reservar e juntar mesas" },
    "vendas.transacao": {
      name: "Transações on-line",
      description: "Cobranças por gateway: sincronizar, revisar, cancelar",
    },
    "sistema.terminal": { name: "Terminais de venda", description: "Os caixas e a série da NFC-e de cada um" },
    "sistema.impressora": { name: "Impressoras de produção", description: "Cozinha, bar e outros pontos de preparo" },
  },
};
export default module;
