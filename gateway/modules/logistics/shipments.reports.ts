import { sheet } from "../../../src/modules/reports/shared/parts.ts";
import type { ReportDefinition } from "../reports/shared/definitions.ts";

const signature = (text: string) => ({
  width: 2,
  content: [{ line: true as const }, { text, align: "center" as const, size: 8 }],
});
const common = { categoria: "Logística", padrao: true };

const reports: ReportDefinition[] = [
  {
    ...common,
    modulo: "shipment_impressao",
    nome: "RomaneioDeCarga",
    descricao: "Romaneio do carregamento",
    template: {
      ...sheet,
      content: [
        {
          each: "carregamentos",
          content: [
            { text: "Carregamento nº {number|digitos}", bold: true, size: 14 },
            {
              space: 2,
              columns: [
                { label: "Transportadora", text: "{carrierName}", width: 2 },
                { label: "Motorista", text: "{driverName}", width: 2 },
                { label: "Placa", text: "{vehiclePlate}" },
              ],
            },
            {
              space: 4,
              table: {
                rows: "produtos",
                columns: [
                  { title: "Produto", value: "{name}", width: 60 },
                  { title: "Quantidade", value: "{quantity|quantidade} {unit}", width: 20, align: "right" },
                  { title: "Conferido", value: "", width: 20 },
                ],
              },
            },
            {
              space: 4,
              table: {
                rows: "orders",
                columns: [
                  { title: "Pedido", value: "{orderNumber|digitos}", width: 10 },
                  { title: "Cliente", value: "{customerName}", width: 28 },
                  { title: "Endereço", value: "{address}", width: 32 },
                  { title: "Cidade", value: "{city}", width: 16 },
                  { title: "Falta pagar", value: "{toCollect|moeda}", width: 14, align: "right" },
                ],
              },
            },
            { space: 16, columns: [signature("Expedição"), { text: "" }, signature("Motorista")] },
          ],
        },
      ],
    },
  },
  {
    ...common,
    modulo: "shipment_pedidos",
    nome: "PedidosDoCarregamento",
    descricao: "Pedidos do carregamento",
    template: {
      ...sheet,
      content: [
        {
          each: "pedidos",
          content: [
            { text: "Pedido nº {orderNumber|digitos}", bold: true, size: 13 },
            {
              columns: [
                { label: "Cliente", text: "{customerName}", width: 2 },
                { label: "Telefone", text: "{phone}" },
              ],
            },
            {
              columns: [
                { label: "Endereço", text: "{address}", width: 2 },
                { label: "Cidade", text: "{city}" },
                { label: "Falta pagar", text: "{toCollect|moeda}" },
              ],
            },
            { when: "instructions", label: "Instruções de entrega", text: "{instructions}" },
            {
              space: 3,
              table: {
                rows: "items",
                columns: [
                  { title: "Produto", value: "{name}", width: 75 },
                  { title: "Quantidade", value: "{quantity|quantidade} {unit}", width: 25, align: "right" },
                ],
              },
            },
            {
              space: 12,
              columns: [signature("Recebido por"), { text: "" }, { label: "Data", text: "____/____/______" }],
            },
            { space: 8, line: true },
          ],
        },
      ],
    },
  },
];
export default reports;
