/** Sales documents in files: JSON holds them whole, a table has one line for each item and each payment. */
import type { ContractJson } from "#schema/pedido/contract_pb.js";
import type { PedidoPagamentoJson, PedidoProdutoJson, PedidoServicoJson } from "#schema/pedido/items_pb.js";
import { PedidoSchema, type PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { TableColumn, TableLine } from "../../../src/core/fields/table.ts";
import { readField } from "../../../src/core/fields/table.ts";
import { formatDatetime } from "../../../src/core/format/dates.ts";
import { dayOf, dayText, startOf } from "../../../src/core/money/days.ts";
import { CONTRACT } from "../../../src/modules/contracts/shared/cycles.ts";
import { isEffective } from "../../../src/modules/orders/shared/totals.ts";
import { readDocument } from "../../../src/modules/people/shared/columns.ts";
import { invalid, Refusal } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { readTable } from "../../core/imports.ts";
import { readMessage } from "../../core/protoJson.ts";

type Kind = "Produto" | "Serviço" | "Pagamento";
/** Of a payment, `codigo` is its type and `nome` its method. */
interface FileItem {
  codigo?: string;
  nome?: string;
  un?: string;
  quantidade?: number;
  valorUnitario?: number;
  descontoValor?: number;
  acrescimoValor?: number;
  total?: number;
}
export interface FileLine {
  order: PedidoJson;
  kind?: Kind;
  item: FileItem;
}

const orderOf = (line: FileLine) => (line.order ??= {});
const personOf = (line: FileLine) => (orderOf(line).pessoa ??= {});

type Write = (line: FileLine, text: string) => string | void;
const amount =
  (put: (line: FileLine, value: number) => void, decimals = 2): Write =>
  (line, text) => {
    const value = readField({ caption: "", type: "number", decimals }, text);
    if (typeof value !== "number" || value < 0) return `"${text}" não é um valor`;
    put(line, value);
  };
const moment = (
  member: "createdAt" | "dataHoraFechamento" | "validade",
): Pick<TableColumn<FileLine>, "read" | "write"> => ({
  read: ({ order }) => (order[member] ? formatDatetime(order[member], "DD/MM/YYYY HH:mm") : undefined),
  write: (line, text) => {
    const value = readField({ caption: "", type: "datetime" }, text) ?? readField({ caption: "", type: "date" }, text);
    if (typeof value !== "string") return `"${text}" não é uma data`;
    orderOf(line)[member] = value;
  },
});
const text = (
  key: string,
  caption: string,
  read: (line: FileLine) => string | undefined,
  put: (line: FileLine, value: string) => void,
  more: Partial<TableColumn<FileLine>> = {},
): TableColumn<FileLine> => ({ key, caption, read, write: (line, value) => void put(line, value), ...more });
const number = (
  key: string,
  caption: string,
  member: keyof FileItem,
  decimals = 2,
  more: Partial<TableColumn<FileLine>> = {},
): TableColumn<FileLine> => ({
  key,
  caption,
  isNumber: true,
  read: ({ item }) => Number(item[member]) || undefined,
  write: amount((line, value) => Object.assign((line.item ??= {}), { [member]: value }), decimals),
  ...more,
});
const whole = (member: "descontoValor" | "acrescimoValor" | "valorFrete", caption: string): TableColumn<FileLine> => ({
  key: member,
  caption,
  isNumber: true,
  read: ({ order }) => Number(order[member]) || undefined,
  write: amount((line, value) => (orderOf(line)[member] = value)),
});

const situations = ["PENDENTE", "FECHADO", "CANCELADO", "USADO EM MESCLAGEM"];
const kinds: Kind[] = ["Produto", "Serviço", "Pagamento"];

export const fileColumns: TableColumn<FileLine>[] = [
  {
    key: "numero",
    caption: "Número",
    required: true,
    aliases: ["Pedido", "Nº", "Número do pedido"],
    read: ({ order }) => order.numero,
    write: (line, value) => {
      if (!/^[1-9]\d{0,8}$/.test(value)) return `"${value}" não é um número de documento`;
      orderOf(line).numero = Number(value);
    },
  },
  {
    key: "situacao",
    caption: "Situação",
    read: ({ order }) => order.situacao,
    write: (line, value) => {
      const found = situations.find((situation) => situation === value.toUpperCase());
      if (!found) return `a situação "${value}" não existe; use ${situations.slice(0, 3).join(", ")}`;
      orderOf(line).situacao = found;
    },
  },
  { key: "createdAt", caption: "Emissão", aliases: ["Data"], ...moment("createdAt") },
  { key: "dataHoraFechamento", caption: "Fechamento", ...moment("dataHoraFechamento") },
  { key: "validade", caption: "Validade", ...moment("validade") },
  text(
    "cliente",
    "Cliente",
    ({ order }) => order.pessoa?.nome,
    (line, value) => (personOf(line).nome = value),
    { aliases: ["Nome do cliente"] },
  ),
  {
    key: "cpfCnpj",
    caption: "CPF/CNPJ",
    aliases: ["CPF", "CNPJ"],
    read: ({ order }) => order.pessoa?.cpfCnpj,
    write: (line, value) => {
      const found = readDocument(value);
      if (!found) return `o CPF/CNPJ "${value}" não é válido`;
      personOf(line).cpfCnpj = found;
    },
  },
  text(
    "telefone",
    "Telefone",
    ({ order }) => order.pessoa?.telefone,
    (line, value) => (personOf(line).telefone = value),
  ),
  text(
    "email",
    "E-mail",
    ({ order }) => order.pessoa?.email,
    (line, value) => (personOf(line).email = value),
  ),
  text(
    "vendedor",
    "Vendedor",
    ({ order }) => order.vendedor?.nome,
    (line, value) => (orderOf(line).vendedor = { nome: value }),
  ),
  whole("descontoValor", "Desconto do documento"),
  whole("acrescimoValor", "Acréscimo do documento"),
  whole("valorFrete", "Frete"),
  { key: "valorTotal", caption: "Total do documento", read: ({ order }) => Number(order.valorTotal ?? 0) },
  text(
    "obs",
    "Observações",
    ({ order }) => order.obs,
    (line, value) => (orderOf(line).obs = value),
  ),
  {
    key: "linha",
    caption: "Linha",
    read: ({ kind }) => kind,
    write: (line, value) => {
      const found = kinds.find((kind) => kind.toLowerCase() === value.toLowerCase());
      if (!found) return `a linha "${value}" não existe; use ${kinds.join(", ")}`;
      line.kind = found;
    },
  },
  text(
    "codigo",
    "Código",
    ({ item }) => item.codigo,
    (line, value) => ((line.item ??= {}).codigo = value),
  ),
  text(
    "descricao",
    "Descrição",
    ({ item }) => item.nome,
    (line, value) => ((line.item ??= {}).nome = value),
    { aliases: ["Produto", "Item"] },
  ),
  text(
    "un",
    "Un.",
    ({ item }) => item.un,
    (line, value) => ((line.item ??= {}).un = value),
    { aliases: ["Unidade"] },
  ),
  number("quantidade", "Quantidade", "quantidade", 4, { aliases: ["Qtd", "Qtde"] }),
  number("valorUnitario", "Valor unitário", "valorUnitario", 6, { aliases: ["Preço", "Preço unitário"] }),
  number("itemDesconto", "Desconto", "descontoValor"),
  number("itemAcrescimo", "Acréscimo", "acrescimoValor"),
  number("total", "Total", "total", 2, { aliases: ["Valor"] }),
];

/** Lists of other systems call their column so, and have none that tells the kinds of lines. */
const serviceColumn = text(
  "servico",
  "Serviço",
  () => undefined,
  (line, value) => {
    (line.item ??= {}).nome = value;
    line.kind ??= "Serviço";
  },
);

const termsOf = (line: FileLine) => (orderOf(line).contract ??= {});
const day = (
  member: "startDate" | "dueDate" | "recurrenceDueDate",
  caption: string,
  aliases: string[] = [],
): TableColumn<FileLine> => ({
  key: `contract.${member}`,
  caption,
  aliases,
  read: ({ order }) => (order.contract?.[member] ? dayText(dayOf(order.contract[member])) : undefined),
  write: (line, value) => {
    const found = readField({ caption: "", type: "date" }, value);
    if (typeof found !== "string") return `"${value}" não é uma data`;
    termsOf(line)[member] = startOf(dayOf(found));
  },
});
const choice = <M extends "type" | "recurrenceType">(
  member: M,
  caption: string,
  options: Record<string, ContractJson[M]>,
  aliases: string[] = [],
): TableColumn<FileLine> => ({
  key: `contract.${member}`,
  caption,
  aliases,
  read: ({ order }) => Object.entries(options).find(([, value]) => value === order.contract?.[member])?.[0],
  write: (line, value) => {
    const found = Object.keys(options).find((name) => fold(name) === fold(value));
    if (!found) return `"${value}" não existe em ${caption}; use ${Object.keys(options).join(", ")}`;
    termsOf(line)[member] = options[found];
  },
});

/** What a contract has beside other documents. */
export const contractColumns: TableColumn<FileLine>[] = [
  text(
    "contract.number",
    "Número do contrato",
    ({ order }) => order.contract?.number,
    (line, value) => (termsOf(line).number = value),
    { aliases: ["Contrato"] },
  ),
  choice("type", "Tipo de contrato", { "Pré-pago": "CONTRACT_TYPE_PRE_PAID", "Pós-pago": "CONTRACT_TYPE_POST_PAID" }),
  choice("recurrenceType", "Recorrência", { Diário: "DAILY", Semanal: "WEEKLY", Mensal: "MONTHLY", Anual: "YEARLY" }, [
    "Periodicidade",
    "Tipo de recorrência",
  ]),
  {
    key: "contract.recurrenceIncrement",
    caption: "Intervalo",
    read: ({ order }) => order.contract?.recurrenceIncrement || undefined,
    write: (line, value) => {
      if (!/^[1-9]\d{0,2}$/.test(value)) return `"${value}" não é um intervalo`;
      termsOf(line).recurrenceIncrement = Number(value);
    },
  },
  day("startDate", "Contrato desde", ["Início do contrato"]),
  day("dueDate", "Vencimento"),
  day("recurrenceDueDate", "Próximo ciclo"),
];

const itemOf = ({
  codigo,
  un,
  quantidade,
  valorUnitario,
  descontoValor,
  acrescimoValor,
}: PedidoProdutoJson | PedidoServicoJson) =>
  ({ codigo, un, quantidade, valorUnitario, descontoValor, acrescimoValor }) as FileItem;

/** One line for each item and each effective payment; a document without any has one of its own. */
export function linesOf(order: PedidoJson): FileLine[] {
  const lines: FileLine[] = [
    ...(order.produtos ?? []).map((line) => ({
      order,
      kind: "Produto" as const,
      item: { ...itemOf(line), nome: line.nome, total: Number(line.valorTotal ?? 0) },
    })),
    ...(order.servicos ?? []).map((line) => ({
      order,
      kind: "Serviço" as const,
      item: { ...itemOf(line), nome: line.servicoNome, total: Number(line.total ?? 0) },
    })),
    ...(order.pagamentos ?? []).filter(isEffective).map((payment) => ({
      order,
      kind: "Pagamento" as const,
      item: { codigo: payment.tipoPagamento, nome: payment.formaPagamentoNome, total: Number(payment.valorPago ?? 0) },
    })),
  ];
  return lines.length ? lines : [{ order, item: {} }];
}

function enter(order: PedidoJson, { kind = "Produto", item = {} }: FileLine): string | void {
  if (!Object.keys(item).length) return;
  if (!item.nome?.trim() && !item.codigo) return "falta a descrição do item";
  const { codigo, nome, un, quantidade, valorUnitario, descontoValor, acrescimoValor, total } = item;
  if (kind === "Pagamento") {
    const payment: PedidoPagamentoJson = {
      formaPagamentoNome: nome,
      tipoPagamento: codigo,
      valorPago: total,
      situacao: "EFETIVADO",
    };
    order.pagamentos = [...(order.pagamentos ?? []), payment];
    return;
  }
  const line = {
    codigo,
    un,
    quantidade: quantidade || 1,
    valorUnitario: valorUnitario ?? (total ?? 0) / (quantidade || 1),
    descontoValor,
    acrescimoValor,
  };
  if (kind === "Serviço") order.servicos = [...(order.servicos ?? []), { ...line, servicoNome: nome }];
  else order.produtos = [...(order.produtos ?? []), { ...line, nome }];
}

function fromTable(text: string, isContract: boolean): TableLine<PedidoJson>[] {
  const found = new Map<number | string, TableLine<PedidoJson>>();
  for (const { line, record, problems } of readTable(
    text,
    [...fileColumns, serviceColumn, ...(isContract ? contractColumns : [])],
    "data",
  )) {
    const key = record.order?.numero ?? `line ${line}`;
    const known = found.get(key) ?? { line, record: {}, problems: [] };
    found.set(key, known);
    // Later lines of a document may leave out its common values.
    known.record = { ...record.order, ...known.record };
    const problem = enter(known.record, record);
    known.problems.push(...problems, ...(problem ? [problem] : []));
  }
  return [...found.values()];
}

function fromJson(text: string): TableLine<PedidoJson>[] {
  let read: unknown;
  try {
    read = JSON.parse(text);
  } catch {
    throw invalid("O arquivo JSON está incompleto ou com erro.", "data");
  }
  const list = Array.isArray(read) ? read : ((read as { pedidoList?: unknown[] } | null)?.pedidoList ?? [read]);
  return list.map((entry, index) => {
    try {
      const record = readMessage(PedidoSchema, entry) as PedidoJson;
      return { line: index + 1, record, problems: record.numero ? [] : ["falta o número do documento"] };
    } catch (failure) {
      if (!(failure instanceof Refusal)) throw failure;
      return { line: index + 1, record: {}, problems: [failure.message.replace(/\.$/, "")] };
    }
  });
}

/** The documents of a file that an export has written, or of one with the same columns. */
export const readOrders = (text: string, tipo: string): TableLine<PedidoJson>[] =>
  /^\uFEFF?\s*[[{]/.test(text) ? fromJson(text) : fromTable(text, tipo === CONTRACT);
