/** What the lists of sales documents show, and by what they are searched. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { gridColumns } from "@/core/fields/columns";
import { formataDinheiro } from "@/core/format/numbers";
import { escapeHtml, statusBadgeHtml } from "@/core/format/html";
import { renderItemLinesHtml } from "@/core/kit/cells";
import type { FindFilter, GridColumn } from "@/core/services/BaseService";
import { infoHtml, timeOpenHtml } from "../listCells";
import { documentType, objectOf } from "./documentTypes";
import { documentFields } from "./fields";

const situations = {
  PENDENTE: "warning",
  FECHADO: "success",
  CANCELADO: "danger",
  "USADO EM MESCLAGEM": "default",
} as const;
export const situationBadge = (situacao = ""): string =>
  situacao
    ? statusBadgeHtml(
        situacao === "USADO EM MESCLAGEM" ? "MESCLADO" : situacao,
        situations[situacao as keyof typeof situations] ?? "default",
      )
    : "";

const lists = ["produtos", "servicos", "pagamentos"] as const;
/** Rows that have room for the lists in these columns: three lines and how many more there are, one below the other. */
export function heightByLists(order: PedidoJson, columns: readonly { name?: string; visible?: boolean }[]): number {
  const shown = lists.filter((list) => columns.some(({ name, visible }) => name === list && visible !== false));
  const lines = Math.min(4, Math.max(0, ...shown.map((list) => order[list]?.length ?? 0)));
  return lines > 1 ? 8 + 15 * lines : 0;
}
const drawn = (html: (order: PedidoJson) => string): Pick<GridColumn, "cellTemplate"> => ({
  cellTemplate: (_cell, { data }) => html(data),
});

const minutes = "dd/MM/yyyy HH:mm";
/** On a small screen, what was sold takes the room of three further sales. Contracts are known by their services. */
const hasRoom = (tipo: string) =>
  !["ped", "orc", "os"].includes(tipo) || !globalThis.matchMedia?.("(width < 1500px)").matches;

export const orderColumns = (tipo = ""): GridColumn[] => [
  ...gridColumns(documentFields, {
    situacao: { width: 114, ...drawn(({ situacao }) => situationBadge(situacao)) },
    numero: { width: 78, alignment: "right" },
    localId: { width: 130, visible: false },
    createdAt: { format: minutes, width: 134 },
    "pessoa.nome": { width: "*", minWidth: 200, onCard: "title" },
    ...(tipo === "TIPO_CONTRACT" && {
      "contract.number": { width: 130 },
      "contract.recurrenceDueDate": { width: 110 },
    }),
    ...(tipo === "os" && {
      "os.tipoObjetoNome": {
        caption: "Equipamento",
        width: 170,
        ...drawn(({ os }) => escapeHtml(objectOf(os) || os?.numeroSerie || "")),
      },
    }),
    "vendedor.nome": { width: 124 },
    "origin.name": { width: 110, visible: false },
    produtos: {
      width: 176,
      allowSorting: false,
      visible: !documentType(tipo).sellsServices && hasRoom(tipo),
      ...drawn(({ produtos }) => renderItemLinesHtml(produtos)),
    },
    servicos: {
      width: 176,
      allowSorting: false,
      visible: documentType(tipo).sellsServices && hasRoom(tipo),
      ...drawn(({ servicos }) => renderItemLinesHtml(servicos, ({ servicoNome }) => servicoNome)),
    },
    pagamentos: {
      width: 220,
      allowSorting: false,
      visible: false,
      ...drawn(({ pagamentos = [] }) =>
        renderItemLinesHtml(
          pagamentos.filter(({ situacao }) => situacao !== "CANCELADO"),
          ({ formaPagamentoNome, valorPago }) => `${formaPagamentoNome} ${formataDinheiro(valorPago)}`,
        ),
      ),
    },
    valorTotal: { width: 108 },
    valorTotalPago: { width: 115, visible: false },
    divida: { width: 108, visible: tipo !== "orc" },
  }),
  { name: "tempoAberto", caption: "Tempo em Aberto", width: 135, allowSorting: false, ...drawn(timeOpenHtml) },
  { name: "info", caption: "Informações", minWidth: 200, allowSorting: false, ...drawn(infoHtml) },
];

/** For companies that promise a delivery with their sales. */
export const withDelivery = (columns: readonly GridColumn[]): GridColumn[] => {
  const place = columns.findIndex(({ name }) => name === "pessoa.nome");
  return columns.toSpliced(
    place,
    0,
    ...gridColumns(documentFields, { previsaoEntrega: { format: minutes, width: 146 } }),
  );
};

const pending = { text: "Pendentes", value: "PENDENTE" };
const closed = { text: "Fechados", value: "FECHADO" };
const cancelled = { text: "Cancelados", value: "CANCELADO" };
const all = { text: "Todos", value: "" };

const main = (label: string): FindFilter => ({ name: "main", type: "textbox", label, width: 400 });
const situation = (...further: { text: string; value: string }[]): FindFilter => ({
  name: "situacao",
  type: "combobox",
  label: "Situação",
  default: "",
  options: [all, pending, closed, cancelled, ...further],
});
const person = (name: string, label: string, type?: string): FindFilter => ({
  name,
  type: "lookup",
  label,
  tela: "Person",
  lookupFieldName: "name",
  width: 200,
  ...(type && { lookupFilter: { type } }),
});
const tag: FindFilter = { name: "tags", type: "textbox", label: "Tag", width: 220, extraFilter: true };
const date = (name: string, label: string, more: Partial<FindFilter> = {}): FindFilter => ({
  name,
  type: "date",
  label,
  ...more,
});

export const defaultFilters = (showDelivery: boolean): FindFilter[] => [
  main("Busca por Número, Nome ou Cpf/Cnpj do cliente"),
  situation({ text: "Usado em Mesclagem", value: "USADO EM MESCLAGEM" }),
  person("vendedor", "Vendedor", "salesman"),
  tag,
  date("createdAtGte", "Emissão (A partir) ", { extraFilter: true }),
  date("createdAtLte", "Emissão (Até) ", { extraFilter: true }),
  date("closeDateGte", "Fechamento (A partir) ", { extraFilter: true }),
  date("closeDateLte", "Fechamento (Até) ", { extraFilter: true }),
  date("previsaoEntregaGte", "Prev. Entrega (A partir) ", {
    type: "datetime",
    extraFilter: true,
    visible: showDelivery,
  }),
  date("previsaoEntregaLte", "Prev. Entrega  (Até) ", { type: "datetime", extraFilter: true, visible: showDelivery }),
];

export const osFilters = (segment = ""): FindFilter[] => [
  main("Consulta por Número da OS, Nome ou Cpf/Cnpj do cliente"),
  {
    name: "osNumeroSerie",
    type: "textbox",
    label: segment === "oficinaveiculo" ? "Placa" : "Número de série",
    width: 400,
  },
  situation(),
  tag,
  date("createdAtGte", "Emissão (A partir) "),
  date("createdAtLte", "Emissão  (Até) "),
];

export const authorizationFilters = (): FindFilter[] => [
  main("Consulta por Número, Nome ou Cpf/Cnpj do TITULAR"),
  situation(),
  person("profissionalId", "Profissional"),
  person("vendedorId", "Vendedor", "salesman"),
  date("createdAtGte", "Emissão (A partir) "),
  date("createdAtLte", "Emissão (Até) "),
];
