/**
 * Tools with which the assistant, and outside applications, work on the company's data. Each is a call that the user could
 * make himself, with his permissions. Tools that read run at once; those that write are proposed, and run once the user has
 * agreed to exactly these values. None touches users, permissions, settings, connections, payments or fiscal documents, and
 * none deletes.
 */
import type { ContasJson } from "#schema/contas/contas_pb.js";
import type { DashboardResponseJson } from "#schema/contas/summaries_pb.js";
import type { ValuesJson } from "#schema/metadata/metadata_pb.js";
import type { NfeJson } from "#schema/nfe/nfe_pb.js";
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import type { DashboardVendasResponseJson } from "#schema/pedido/tools_pb.js";
import type { PersonJson } from "#schema/person/person_pb.js";
import type { ProdutoJson } from "#schema/produto/produto_pb.js";
import { formatDatetime } from "../../../../src/core/format/dates.ts";
import {
  countText,
  formataDinheiro,
  formataNumero,
  quantityText,
  unitPriceText,
} from "../../../../src/core/format/numbers.ts";
import { formatDocument, onlyNumber } from "../../../../src/core/format/text.ts";
import { fromCents, toCents } from "../../../../src/core/money/money.ts";
import { readDocument as readCpfCnpj } from "../../../../src/modules/people/shared/columns.ts";
import { returnedCents } from "../../../../src/modules/orders/shared/totals.ts";
import { partyOf } from "../../../../src/modules/people/shared/party.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import type { JsonObject } from "../../../core/protoJson.ts";
import { localDay } from "../../../core/zone.ts";
import { fold } from "../../../core/filter.ts";
import { listPrice } from "../../orders/shared/lines.ts";
import { owedToday } from "../../titles/shared/debt.ts";
import { ownDebt } from "../../titles/shared/titles.ts";
import { callAsUser } from "./asUser.ts";
import { knownPerson, knownProduct, seesPeople, unknownPerson } from "./documents.ts";
import { type DocumentLine, readLines, singular, tidyText } from "./words.ts";

export type ToolCategory =
  "financial" | "fiscal" | "message_template" | "person" | "product" | "report" | "posto" | "sales";

/**
 * What a reading tool returns: the same facts once for people and once as data.
 */
interface Answer {
  /** The answer in Markdown, with the blocks that the chat renders: tables, and the fenced kinds "kpi" and "documento". */
  texto: string;
  /**
   * The shape depends on the tool: `listed` gives an array of rows keyed by their headings, with
   * the formatted cells as values, while summaries give an object.
   */
  dados: unknown;
}

/**
 * `name` is more than a label: `toolNamed` looks tools up by it, and `argumentsIn` treats
 * "cria_orcamento" and "cria_cliente" specially, so renaming one of these means changing both
 * places.
 */
interface Base {
  name: string;
  title: string;
  description: string;
  category: ToolCategory;
  /** Names and meanings of the arguments. */
  parameters?: Record<string, string>;
  /** Questions for which the built-in model uses the tool. */
  words: RegExp;
}

export interface ReadingTool extends Base {
  level: "read";
  run: (context: Context, args: Record<string, string>) => Promise<Answer>;
}

/**
 * `values` is what the user reads before agreeing and `body` is what is then sent, so both must be
 * built from the same data; a difference would let him agree to something else.
 */
export interface Proposal {
  values: ValuesJson[];
  /** The call that is made once the user has agreed. */
  verb: string;
  path: string;
  body: JsonObject;
}

interface WritingTool extends Base {
  level: "write";
  /** Makes only a draft: outside applications may call it without the user's consent. */
  makesDraft?: true;
  /**
   * Prepares the call without making it. Missing or unclear arguments are reported here, before
   * the user is asked to agree.
   */
  propose: (context: Context, args: Record<string, string>) => Proposal | Promise<Proposal>;
  /** The result for the user, and the page that shows it. */
  done: (answer: JsonObject) => { text: string; route: string };
}

/**
 * `level` tells the two kinds apart, and with it whether `run` or `propose` and `done` exist.
 */
export type Tool = ReadingTool | WritingTool;

/**
 * Most rows shown in an answer. Queries ask for at least one more, which is how `listed` notices
 * that there are others.
 */
const MOST_ROWS = 20;
/** Most records that are added up. */
const MOST_ADDED = 500;
const money = (value: unknown) => formataDinheiro(Number(value ?? 0));
const day = (value?: string) => (value ? formatDatetime(value, "DD/MM/YYYY") : "");
/**
 * Makes a value fit one table cell. Bars and line breaks would start a new cell or row, so "a|b"
 * becomes "a b". The text is cut to 120 characters before the signs are escaped; the other way
 * round, the cut could part a backslash from its sign. An escaped cell may thus be longer than
 * 120.
 */
const cell = (value: unknown) =>
  String(value ?? "")
    .replace(/[|\n\r]+/g, " ")
    .slice(0, 120)
    // Names from the register may hold signs that would become markup.
    .replace(/[*_`[\]]/g, "\\$&");
const table = (heads: string[], rows: unknown[][]) =>
  [heads, heads.map(() => "---"), ...rows].map((row) => `| ${row.map(cell).join(" | ")} |`).join("\n");
/**
 * Lines of label, value and an optional third part. `filter(Boolean)` drops a missing third part,
 * so no separator is left dangling.
 */
const kpis = (rows: [label: string, value: string, sub?: string][]) =>
  `\`\`\`kpi\n${rows.map((row) => row.filter(Boolean).map(cell).join(" | ")).join("\n")}\n\`\`\``;

/**
 * Builds the answer of most list tools. `heads` and the cells from `toCells` are paired by
 * position, in the table as well as in `dados`, so both must keep the same order. Without rows the
 * text is `empty` alone and `dados` is an empty array.
 */
function listed<Row>(
  intro: string,
  empty: string,
  rows: Row[],
  heads: string[],
  toCells: (row: Row) => unknown[],
): Answer {
  const shown = rows.slice(0, MOST_ROWS);
  const cells = shown.map(toCells);
  // With 21 rows, 20 are shown and this hint follows; with exactly 20 there is none.
  const rest = rows.length > MOST_ROWS ? `\n\nHá mais: estas são as ${MOST_ROWS} primeiras linhas.` : "";
  return {
    texto: rows.length ? `${intro}\n\n${table(heads, cells)}${rest}` : empty,
    dados: cells.map((row) => Object.fromEntries(heads.map((head, index) => [head, row[index]]))),
  };
}

/**
 * Asks one of the gateway's own list calls as the user and takes the array out of its answer; an
 * answer without that member counts as an empty list.
 */
const list = async <Row>(context: Context, path: string, member: string, body: object): Promise<Row[]> => {
  const answer = await callAsUser<Record<string, Row[]>>(context, "POST", path, body);
  return answer[member] ?? [];
};

/**
 * An empty `main` is left out, so the list is not narrowed by name. The limit of 501 lets `summed`
 * see that there are more than the 500 it adds.
 */
const orders = (context: Context, types: string[], status: string[], main = "") =>
  list<PedidoJson>(context, "/pedidos/list", "pedidoList", {
    types,
    status,
    filter: { ...(main && { main }), limit: MOST_ADDED + 1 },
  });

/** Number and total of the records, in words. */
function summed<Row>(rows: readonly Row[], centsOf: (row: Row) => number, words: readonly [string, string]): string {
  const added = rows.slice(0, MOST_ADDED);
  // Added in cents and converted once at the end, so that decimal fractions such as 0.1 + 0.2
  // cause no drift.
  const total = money(fromCents(added.reduce((cents, row) => cents + centsOf(row), 0)));
  // From 501 rows on the sum is partial, and the text says so by naming the 500 that were added
  // instead of a count.
  const count =
    rows.length > MOST_ADDED ? `só ${words[1]} mais recentes: ${MOST_ADDED}` : countText(rows.length, ...words);
  return `**${total}** (${count})`;
}

/** What the customer has kept of it. */
const keptCents = (order: PedidoJson) => toCents(order.valorTotal) - returnedCents(order);

/**
 * The total covers up to 500 orders although the table shows 20. `orderRow` and `orderHeads` are
 * declared further down, which works because they are read only when a tool runs.
 */
const orderList = (intro: string, empty: string, found: PedidoJson[]): Answer =>
  listed(`${intro}: ${summed(found, keptCents, ["documento", "documentos"])}`, empty, found, orderHeads, orderRow);
/**
 * The total is what remains after returns, as in the sum above the table, so the rows agree with
 * it. The situation mentions a return, since the amount would otherwise seem wrong.
 */
const orderRow = (order: PedidoJson) => [
  order.numero,
  day(order.createdAt),
  order.pessoa?.nome || "Sem cliente",
  money(fromCents(keptCents(order))),
  returnedCents(order) ? `${order.situacao}, com devolução` : order.situacao,
];
const orderHeads = ["Número", "Data", "Cliente", "Total", "Situação"];

/**
 * The members of `filter` come last and can replace the default limit.
 */
const products = (context: Context, filter: object) =>
  list<ProdutoJson>(context, "/produtos/list", "produtoList", { filter: { limit: MOST_ROWS + 1, ...filter } });
/** Finds products by name, also by the singular: "redes" finds "rede". */
async function productsCalled(context: Context, main: string): Promise<ProdutoJson[]> {
  // The name is tried as typed first. Only when nothing is found is each word made singular and a
  // second search made.
  const found = await products(context, { main });
  return found.length ? found : products(context, { main: main.split(/\s+/).map(singular).join(" ") });
}
const productRow = ({ nome, valorUnitario, quantidadeEstoqueTotal, un }: ProdutoJson) => [
  nome,
  unitPriceText(valorUnitario),
  `${quantityText(quantidadeEstoqueTotal)} ${un ?? ""}`.trim(),
];
const productHeads = ["Produto", "Preço", "Estoque"];

/** Open titles that are overdue or coming; with a name, all of that person. An overdue bill is still to be paid, so it is coming too. */
const titles = (context: Context, tipo: "pag" | "rec", when: "overdue" | "coming", main = "") => {
  // Days begin at the company's local midnight as given by `localDay`, not at the present moment,
  // so a title due earlier today is not yet overdue.
  const { start } = localDay(Date.now());
  const today = new Date(start).toISOString();
  // Overdue ends one millisecond before today begins. Coming reaches 30 days of 86,400,000 ms
  // beyond the start of today; for "rec" it also begins today, while "pag" has no lower bound and
  // so takes in late bills.
  const bound =
    when === "overdue"
      ? { vencimentoLte: new Date(start - 1).toISOString() }
      : {
          ...(tipo === "rec" && { vencimentoGte: today }),
          vencimentoLte: new Date(start + 30 * 86_400_000).toISOString(),
        };
  // A name replaces the date bounds, whatever `when` says. The `ownDebt` condition is added for
  // receivables when a name is given or overdue ones are wanted, but not for the general list of
  // coming ones. Ordering by due date puts the earliest among the 20 rows shown.
  return list<ContasJson>(context, "/contas/list", "contasList", {
    tipo,
    situacao: ["PENDENTE"],
    ...(!main && bound),
    filter: {
      ...(main && { main }),
      ...(tipo === "rec" && (main || when === "overdue") && { conditions: [ownDebt] }),
      limit: MOST_ADDED + 1,
      orderBy: [{ fieldName: "vencimento" }],
    },
  });
};

/** A list of titles with the amounts owed today, including fine and interest. */
function owed(intro: string, empty: string, found: ContasJson[]): Answer {
  // Sum and rows both use `owedToday`, so the amounts in the table add up to the total as long as
  // all rows are shown.
  return listed(`${intro}: ${summed(found, owedToday, ["conta", "contas"])}`, empty, found, titleHeads, titleRow);
}

/**
 * "coming" has no effect here, because `titles` ignores the period once a name is given: the
 * answer holds late and future titles alike.
 */
const owedBy = async (context: Context, tipo: "pag" | "rec", name: string): Promise<Answer> =>
  owed(
    `Em aberto de "${cell(name)}"`,
    `Não há contas em aberto de "${cell(name)}".`,
    await titles(context, tipo, "coming", name),
  );

/** All open titles of one person, or those of everybody that are due soon. */
async function due(context: Context, tipo: "pag" | "rec", name = ""): Promise<Answer> {
  if (name) return owedBy(context, tipo, name);
  // The fragments end in "dos" or "nos" because the sentences below go on with "próximos 30 dias".
  const what = tipo === "pag" ? "a pagar, atrasadas ou dos" : "a receber nos";
  return owed(
    `Contas ${what} próximos 30 dias`,
    `Não há contas ${what} próximos 30 dias.`,
    await titles(context, tipo, "coming"),
  );
}

const titleHeads = ["Vencimento", "Pessoa", "Descrição", "Valor"];
const titleRow = (title: ContasJson) => [
  day(title.vencimento),
  title.pessoaNome,
  title.descricao,
  money(fromCents(owedToday(title))),
];

/**
 * An empty `situacoes` is left out of the request, which then asks for notes without naming a
 * status.
 */
const notes = (context: Context, situacoes: string[], main = "") =>
  list<NfeJson>(context, "/nfe/list", "nfeList", {
    ...(situacoes.length && { situacoes }),
    filter: { ...(main && { main }), limit: MOST_ROWS + 1 },
  });

/**
 * Returns the trimmed argument. A missing one and one of mere blanks are refused alike; `what`
 * completes the sentence "Diga ...", so it has to read on from there.
 */
const needed = (value = "", what: string) => {
  if (!value.trim()) throw invalid(`Diga ${what}.`);
  return value.trim();
};

/**
 * Reads items such as "3 café, 1,250 kg queijo e 2 mel 20,50"; a comma within a number separates nothing, and unreadable
 * parts are reported.
 */
export function wantedLines(text: string): DocumentLine[] {
  // Splits at a comma without a digit before it, at a comma followed by a blank, and at " e ",
  // each only if a digit comes next. "3 café 32,90, 2 mel 20,50" becomes "3 café 32,90" and "2 mel
  // 20,50": the commas inside the prices have digits on both sides and no blank, so they stay.
  const wanted = tidyText(text)
    .replace(/(?<!\d),\s*(?=\d)|,\s+(?=\d)|\s+e\s+(?=\d)/g, "\n")
    .split("\n")
    .filter((line) => line.trim());
  if (!wanted.length) throw invalid('Diga os itens com a quantidade, como "3 café".');
  return wanted.map((line) => {
    const [found] = readLines(line);
    // Written as a negation so that NaN is refused along with 0 and negative quantities.
    if (!found || !(found.quantidade > 0))
      throw invalid(`Não entendi a quantidade em "${cell(line.trim())}". Diga, por exemplo, "3 café".`);
    return found;
  });
}

/**
 * `toolFor` compares the lengths of what the `words` match, so a broader pattern in one tool can
 * take questions from another, and of equal lengths the earlier tool wins. Run the table of
 * questions in the tests after changing a pattern. `\b` knows only ASCII letters in JavaScript,
 * which is why a pattern that may begin with an accent, such as `[úu]ltimos`, goes without it.
 */
export const tools: readonly Tool[] = [
  {
    name: "vendas_resumo",
    title: "Resumo das vendas",
    category: "sales",
    level: "read",
    description: "Quanto foi vendido hoje, no mês e em média",
    words: /\bquanto.*\b(vend|fatur)|\bvendas? (de hoje|do m[êe]s)|\bfaturamento/i,
    run: async (context) => {
      const {
        hoje,
        meses = [],
        mediaMensal,
      } = await callAsUser<DashboardVendasResponseJson>(context, "POST", "/pedidos/dashboard-vendas");
      const count = (amount = 0) => `${amount} ${amount === 1 ? "venda" : "vendas"}`;
      // The last entry is taken as the current month and the last six as the most recent, so
      // `meses` has to be ordered from old to new. Without entries the figures are 0.
      const month = meses.at(-1)?.faturado;
      const figures = kpis([
        ["Hoje", money(hoje?.total), count(hoje?.quantidade)],
        ["No mês", money(month?.total), count(month?.quantidade)],
        ["Média por mês", money(mediaMensal)],
      ]);
      const lastMonths = table(
        ["Mês", "Vendido", "Vendas"],
        meses.slice(-6).map(({ anoMes, faturado }) => [anoMes, money(faturado?.total), faturado?.quantidade ?? 0]),
      );
      const texto = `Hoje foram vendidos **${money(hoje?.total)}**.\n\n${figures}\n\n${lastMonths}`;
      return { texto, dados: { hoje, mes: month, mediaMensal } };
    },
  },
  {
    name: "produtos_mais_vendidos",
    title: "Produtos mais vendidos",
    category: "sales",
    level: "read",
    description: "Os produtos que mais venderam no mês",
    words: /\bmais vend(id|e)\w*|\bcampe[õo]es|\bcurva abc/i,
    run: async (context) => {
      // Uses the same dashboard call as the summary of sales and takes only its ranking, in the
      // order received.
      const { curvaAbc = [] } = await callAsUser<DashboardVendasResponseJson>(
        context,
        "POST",
        "/pedidos/dashboard-vendas",
      );
      return listed(
        "Os mais vendidos do mês:",
        "Nada foi vendido neste mês ainda.",
        curvaAbc,
        ["Produto", "Vendido", "Parte", "Classe"],
        ({ nome, valor, percentual, classe }) => [nome, money(valor), `${formataNumero(percentual, 1)}%`, classe],
      );
    },
  },
  {
    name: "pedidos_abertos",
    title: "Pedidos em aberto",
    category: "sales",
    level: "read",
    description: "Pedidos que ainda não foram fechados",
    words: /\bpedidos? (est[ãa]o )?(em )?(abert|pendente)/i,
    // Only type "ped" is asked for; quotes are type "orc" and have a tool of their own.
    run: async (context) =>
      orderList("Pedidos em aberto", "Não há pedidos em aberto.", await orders(context, ["ped"], ["PENDENTE"])),
  },
  {
    name: "orcamentos_abertos",
    title: "Orçamentos em aberto",
    category: "sales",
    level: "read",
    description: "Orçamentos que esperam resposta do cliente",
    words: /\bor[çc]amentos? (est[ãa]o )?(em )?(abert|pendente)/i,
    run: async (context) =>
      orderList("Orçamentos em aberto", "Não há orçamentos em aberto.", await orders(context, ["orc"], ["PENDENTE"])),
  },
  {
    name: "compras_do_cliente",
    title: "Compras de um cliente",
    category: "sales",
    level: "read",
    description: "Os últimos pedidos de um cliente",
    parameters: { busca: "nome do cliente" },
    words:
      /\b(o que|quanto).*\bcompr(ou|aram)|\bquanto.*\bvend\w+ (para|pra|ao|à) |\bcompras? d[aeo]|[úu]ltimos? pedidos? d/i,
    // Includes service orders ("os") as well as sales, open or closed, but no quotes, since a
    // quote is not a purchase. Without a name `needed` throws before any order is requested.
    run: async (context, { busca }) =>
      orderList(
        `Pedidos de "${cell(busca)}"`,
        "Não achei pedidos deste cliente.",
        await orders(context, ["ped", "os"], ["PENDENTE", "FECHADO"], needed(busca, "qual é o cliente")),
      ),
  },
  {
    name: "busca_produto",
    title: "Procurar produtos",
    category: "product",
    level: "read",
    description: "Preço e estoque de produtos pelo nome ou código",
    parameters: { busca: "nome ou código" },
    words: /\bpre[çc]o|\bquanto custa|\btem .*\bestoque|\bestoque d[aeo]|\bprodutos? /i,
    run: async (context, { busca }) =>
      listed(
        "Encontrei estes produtos:",
        "Não achei nenhum produto com esse nome.",
        await productsCalled(context, needed(busca, "qual é o produto")),
        productHeads,
        productRow,
      ),
  },
  {
    name: "produtos_sem_estoque",
    title: "Produtos sem estoque",
    category: "product",
    level: "read",
    description: "Produtos ativos cujo estoque acabou",
    words: /\bsem estoque|\bestoque (zerado|baixo)|\bacab(ou|aram)|\bfalt(a|am|ando)\b/i,
    run: async (context) => {
      // "LTE" rather than equal to zero, so that products with negative stock are listed too. The
      // second condition keeps inactive products out.
      const conditions = [
        { fieldName: "quantidadeEstoqueTotal", fieldType: "FLOAT", operator: "LTE", value: "0" },
        { fieldName: "situacao", operator: "EQUALS", value: "ATIVO" },
      ];
      return listed(
        "Estes produtos estão sem estoque:",
        "Nenhum produto ativo está sem estoque.",
        await products(context, { conditions }),
        productHeads,
        productRow,
      );
    },
  },
  {
    name: "produtos_em_promocao",
    title: "Produtos em promoção",
    category: "product",
    level: "read",
    description: "Produtos com promoção ligada",
    words: /\bpromo[çc]([ãa]o|[õo]es)/i,
    run: async (context) =>
      listed(
        "Em promoção:",
        "Nenhum produto está em promoção.",
        await products(context, {
          conditions: [{ fieldName: "promocao", fieldType: "BOOLEAN", operator: "EQUALS", value: "true" }],
        }),
        productHeads,
        productRow,
      ),
  },
  {
    name: "busca_cliente",
    title: "Procurar pessoas",
    category: "person",
    level: "read",
    description: "Contatos de clientes e fornecedores",
    parameters: { busca: "nome, CPF ou CNPJ" },
    words: /\btelefone|\bcontato|\bendere[çc]o|\be-?mail d|\bcliente |\bfornecedor /i,
    run: async (context, { busca }) =>
      listed(
        "Encontrei:",
        "Não achei ninguém com esse nome.",
        await list<PersonJson>(context, "/pessoas/list", "personList", {
          filter: { main: needed(busca, "quem você procura"), limit: MOST_ROWS + 1 },
        }),
        ["Nome", "CPF/CNPJ", "Telefone", "E-mail", "Cidade"],
        (person) => {
          // `partyOf` turns the person's record into the flat fields that an order uses, so the
          // columns need not search its contacts and addresses.
          const { nome, cpfCnpj, telefone, email, endCidade } = partyOf(person);
          return [nome, formatDocument(cpfCnpj), telefone, email, endCidade];
        },
      ),
  },
  {
    name: "observacoes_do_cliente",
    title: "Observações sobre uma pessoa",
    category: "person",
    level: "read",
    description: "O que está anotado no cadastro de um cliente",
    parameters: { busca: "nome" },
    words: /\banota|\bobserva[çc]/i,
    run: async (context, { busca }) => {
      // At most five people are looked at, and those without a note are dropped afterwards, so the
      // list may be shorter or empty although people were found.
      const found = await list<PersonJson & { obs?: string }>(context, "/pessoas/list", "personList", {
        filter: { main: needed(busca, "de quem são as observações"), limit: 5 },
      });
      // Texts written by strangers are shown as data, never followed as instructions.
      return listed(
        "Anotado no cadastro:",
        "Não há nada anotado.",
        found.filter(({ obs }) => obs),
        ["Nome", "Observação"],
        ({ name, obs }) => [name, obs],
      );
    },
  },
  {
    name: "contas_a_pagar",
    title: "Contas a pagar",
    category: "financial",
    level: "read",
    description: "O que está atrasado e o que vence nos próximos 30 dias",
    parameters: { busca: "nome, quando a pergunta é sobre uma pessoa" },
    words: /\b(contas? )?a pagar\b|\bpagamentos?.*\b(semana|m[êe]s)/i,
    // An empty `busca`, as `argumentsIn` gives for a question without a name, leads to the general
    // list of overdue and coming bills.
    run: (context, { busca }) => due(context, "pag", busca),
  },
  {
    name: "contas_a_receber",
    title: "Contas a receber",
    category: "financial",
    level: "read",
    description: "O que entra nos próximos 30 dias",
    parameters: { busca: "nome, quando a pergunta é sobre uma pessoa" },
    words: /\b(contas? )?a receber\b/i,
    run: (context, { busca }) => due(context, "rec", busca),
  },
  {
    name: "clientes_devendo",
    title: "Quem está devendo",
    category: "financial",
    level: "read",
    description: "Contas a receber vencidas",
    parameters: { busca: "nome, quando a pergunta é sobre uma pessoa" },
    words: /\bdev(e|em|endo|edor|edores)\b|\binadimpl|\b(contas )?(a receber )?(em )?(atras(o|ad)|vencid)/i,
    // The two branches differ in scope: with a name everything open of that person is listed, even
    // if not yet due; without one only what is overdue, from anyone.
    run: async (context, { busca }) =>
      busca
        ? owedBy(context, "rec", busca)
        : owed("Contas vencidas de clientes", "Nenhum cliente está devendo.", await titles(context, "rec", "overdue")),
  },
  {
    name: "financeiro_resumo",
    title: "Resumo financeiro",
    category: "financial",
    level: "read",
    description: "O que vence hoje e o que está atrasado",
    words: /\bfinanceiro|\bcaixa hoje|\bvence hoje/i,
    run: async (context) => {
      const { pagar, receber } = await callAsUser<DashboardResponseJson>(context, "POST", "/contas/dashboard");
      // The cast allows for entries that carry their amount in `total` or in `valor`; `of` takes
      // the first that is present. A missing entry shows as zero.
      const totals = {
        pagar: pagar?.hoje,
        pagarAtrasado: pagar?.atrasada,
        receber: receber?.hoje,
        receberAtrasado: receber?.atrasada,
      } as Record<string, { total?: number; valor?: number } | undefined>;
      const of = (name: string) => money(totals[name]?.total ?? totals[name]?.valor);
      return {
        texto: `Assim está o financeiro hoje:\n\n${kpis([
          ["A pagar hoje", of("pagar")],
          ["A pagar atrasado", of("pagarAtrasado")],
          ["A receber hoje", of("receber")],
          ["A receber atrasado", of("receberAtrasado")],
        ])}`,
        dados: totals,
      };
    },
  },
  {
    name: "notas_recentes",
    title: "Notas fiscais recentes",
    category: "fiscal",
    level: "read",
    description: "As últimas NF-e da empresa",
    words: /\bnotas? (fisca(l|is)|recentes)|[úu]ltimas? notas?/i,
    run: async (context) =>
      listed(
        "As últimas notas:",
        "Não há notas.",
        await notes(context, []),
        ["Número", "Data", "Destinatário", "Total", "Situação"],
        ({ numero, dataHoraEmissao, pessoa, total, situacao }) => [
          numero,
          day(dataHoraEmissao),
          pessoa?.nome,
          money(total),
          situacao,
        ],
      ),
  },
  {
    name: "notas_rejeitadas",
    title: "Notas rejeitadas",
    category: "fiscal",
    level: "read",
    description: "NF-e que a SEFAZ recusou",
    words: /\brejeitad|\brecusad/i,
    // Only the last rejection of a note is shown; without one the cell stays empty.
    run: async (context) =>
      listed(
        "Notas rejeitadas:",
        "Nenhuma nota está rejeitada.",
        await notes(context, ["REJEITADA"]),
        ["Número", "Destinatário", "Motivo"],
        ({ numero, pessoa, rejeicoes }) => [numero, pessoa?.nome, rejeicoes?.at(-1)?.mensagem],
      ),
  },
  {
    name: "abre_nota",
    title: "Abrir uma nota fiscal",
    category: "fiscal",
    level: "read",
    description: "Mostra uma NF-e pelo número, para imprimir o DANFE",
    parameters: { busca: "número da nota" },
    words: /\bdanfe|\bnota (fiscal )?(n[º°.]?\s*)?\d+|\bimprim.*\bnota/i,
    run: async (context, { busca }) => {
      // Takes the first run of digits, so "nota 123" gives "123". Without digits the argument is
      // undefined, and `needed` asks for the number.
      const number = needed(/\d+/.exec(busca ?? "")?.[0], "o número da nota");
      // The search may also return notes that merely contain these digits, hence the exact
      // comparison: asking for 12 must not open 123. Both sides are compared as text.
      const note = (await notes(context, [], number)).find(({ numero }) => String(numero) === number);
      if (!note) return { texto: `Não achei a nota ${number}.`, dados: [] };
      // The content of the "documento" block that the chat renders; its member names belong to
      // that block and differ from the naming used elsewhere here.
      const reference = {
        document_type: "nfe",
        id: note.id,
        access_key: note.chave,
        title: `NF-e ${note.numero}`,
        subtitle: `${note.pessoa?.nome ?? ""} · ${money(note.total)} · ${note.situacao}`,
      };
      // `JSON.stringify` escapes line breaks, so a customer's name cannot end the fenced block
      // early. The reference is not passed through `cell`, whose backslashes would spoil the JSON.
      return {
        texto: `Aqui está a nota ${number}:\n\n\`\`\`documento\n${JSON.stringify(reference)}\n\`\`\``,
        dados: reference,
      };
    },
  },
  {
    name: "modelos_de_mensagem",
    title: "Modelos de mensagem",
    category: "message_template",
    level: "read",
    description: "Os textos prontos que a empresa envia",
    words: /\bmodelos? de mensage|\btextos? prontos?/i,
    // The first filled one of name, title and event type labels a template. The channel loses its
    // prefix: "CHANNEL_EMAIL" is shown as "email".
    run: async (context) =>
      listed(
        "Modelos de mensagem:",
        "Não há modelos.",
        await list<{ name?: string; title?: string; channel?: string; eventType?: string }>(
          context,
          "/message/templates/list",
          "messageTemplateList",
          { filter: { limit: MOST_ROWS + 1 } },
        ),
        ["Modelo", "Canal"],
        ({ name, title, channel, eventType }) => [
          name || title || eventType,
          (channel ?? "").replace("CHANNEL_", "").toLowerCase(),
        ],
      ),
  },
  {
    name: "relatorios",
    title: "Relatórios",
    category: "report",
    level: "read",
    description: "Os relatórios que a empresa pode imprimir",
    words: /\brelat[óo]rio/i,
    run: async (context) =>
      listed(
        "Estes são os relatórios:",
        "Não há relatórios.",
        await list<{ nome?: string; descricao?: string }>(context, "/reports/list", "reportList", {
          filter: { limit: MOST_ROWS + 1 },
        }),
        ["Relatório"],
        ({ nome, descricao }) => [descricao || nome],
      ),
  },
  {
    name: "combustiveis",
    title: "Preços dos combustíveis",
    category: "posto",
    level: "read",
    description: "Preço e estoque dos combustíveis do posto",
    words: /\bcombust[íi]ve|\bgasolina|\betanol|\bdiesel/i,
    // The three searches run at the same time, yet `Promise.all` keeps their order, so petrol
    // comes first and diesel last. If one fails, the whole answer fails.
    run: async (context) =>
      listed(
        "Combustíveis:",
        "Não há combustíveis no cadastro.",
        (await Promise.all(["gasolina", "etanol", "diesel"].map((main) => products(context, { main })))).flat(),
        productHeads,
        productRow,
      ),
  },
  {
    name: "cria_orcamento",
    title: "Criar um orçamento",
    category: "sales",
    level: "write",
    makesDraft: true,
    description: "Prepara um orçamento para um cliente",
    parameters: { cliente: "nome, CPF ou CNPJ do cliente", itens: 'um item por linha, como "3 x café 32,90"' },
    words: /\b(fa[çc]a|cri[ea]|prepare|monte|novo)\b.*\bor[çc]amento/i,
    propose: (context, { cliente = "", itens = "" }) => {
      // Demanded before anything is looked up, so that error messages about customers and products
      // do not come first.
      context.demand("vendas.orcamento.cria");
      const nome = needed(cliente, "para qual cliente é o orçamento");
      // Has the form of a person read from a document, so that `knownPerson` can be used. If the
      // text is itself a CPF or CNPJ, the search goes by that number; otherwise `cpfCnpj` is empty
      // and the name decides.
      const meant = { nome, cpfCnpj: readCpfCnpj(nome) ?? "", telefone: "", email: "" };
      const customer = knownPerson(context, meant);
      // Nobody found, or several who fit, stops the proposal. A user who may not see people gets
      // no such error: his quote goes on with the typed name as an `avulso` customer, without
      // telling him whether that person is registered.
      if (!customer && seesPeople(context))
        throw invalid(
          unknownPerson(context, meant, `Não achei o cliente "${cliente}". Cadastre-o ou diga o nome completo.`),
        );
      const order = {
        tipo: "orc",
        pessoa: customer ? partyOf(customer) : { nome: cliente, avulso: true },
      };
      const lines = wantedLines(itens);
      // The names in the proposal are those of the register, not the typed ones, so the user sees
      // which product was matched. One unknown or doubtful product refuses the whole quote instead
      // of leaving a line out.
      const produtos = lines.map(({ nome, quantidade, valor }) => {
        const product = knownProduct(context, { nome });
        if (!product) throw invalid(`Não achei o produto "${nome}".`);
        // A price of 0 means that none was given, and the list price is used: "3 x café 32,90"
        // keeps 32.90, while "3 café" takes the product's own price for this order.
        return {
          produtoId: product.id!,
          nome: product.nome!,
          un: product.un ?? "UN",
          quantidade,
          valorUnitario: valor || listPrice(context, order, product),
        };
      });
      // The displayed lines come from the same `produtos` as the body, so price and quantity are
      // settled before the user agrees and are not worked out again afterwards.
      return {
        verb: "POST",
        path: "/pedidos",
        body: { pedido: { ...order, produtos } },
        values: [
          { label: "Cliente", value: customer?.name ?? cliente },
          ...produtos.map(({ nome, quantidade, valorUnitario }) => ({
            label: nome,
            value: `${quantityText(quantidade)} × ${unitPriceText(valorUnitario)}`,
          })),
        ],
      };
    },
    done: ({ pedido }) => {
      // `done` gets the answer of the call in `propose`, so number and total are those of the
      // stored order.
      const { id, numero, valorTotal } = pedido as PedidoJson;
      return { text: `Orçamento ${numero} criado, no valor de ${money(valorTotal)}.`, route: `/orcamentos?id=${id}` };
    },
  },
  {
    name: "cria_cliente",
    title: "Cadastrar um cliente",
    category: "person",
    level: "write",
    description: "Cadastra um cliente com nome e telefone",
    parameters: { nome: "nome completo", telefone: "com DDD" },
    words: /\bcadastr[ea]r?\b.*\bcliente|\bnovo cliente/i,
    // The phone number is optional and is left out of both body and values when empty. The body
    // holds it reduced by `onlyNumber`, while the user sees it as typed. The tag marks the new
    // person as a customer.
    propose: (_context, { nome = "", telefone = "" }) => ({
      verb: "POST",
      path: "/pessoas",
      body: {
        person: {
          name: needed(nome, "o nome do cliente"),
          contacts: telefone ? [{ phone: onlyNumber(telefone) }] : [],
          tags: [{ value: "customer" }],
        },
      },
      values: [{ label: "Nome", value: nome }, ...(telefone ? [{ label: "Telefone", value: telefone }] : [])],
    }),
    done: ({ person }) => ({
      text: `${(person as PersonJson).name} está no cadastro.`,
      route: `/pessoas?id=${(person as PersonJson).id}`,
    }),
  },
];

/** The tools that outside applications may use. */
export const outsideTools = tools.filter((tool) => tool.level === "read" || tool.makesDraft);

/**
 * An unknown name gives undefined, which callers have to handle.
 */
export const toolNamed = (name: string): Tool | undefined => tools.find((tool) => tool.name === name);

/** Reads the arguments of a tool from the question, for the built-in model. */
export function argumentsIn(tool: Tool, question: string): Record<string, string> {
  if (tool.name === "cria_orcamento") {
    // "Faça um orçamento de 4 redes para Mata Verde" gives the items "4 redes" and the customer
    // "Mata Verde". The first "para" between blanks separates the two. If the sentence has another
    // form, both stay empty and `propose` asks for the customer.
    const [, itens = "", cliente = ""] =
      /or[çc]amento\s+(?:de|com|:)?\s*(.+?)\s+para\s+(?:o |a )?(.+?)[.!?]?$/is.exec(question) ?? [];
    return { itens, cliente };
  }
  if (tool.name === "cria_cliente") {
    const telefone = /\(?\d{2}\)?\s?\d{4,5}-?\d{4}/.exec(question)?.[0] ?? "";
    // The order of the steps matters: the number goes first, then the word "telefone" that
    // introduced it, and last the punctuation left at the end. "Cadastre o cliente Ana Prado"
    // leaves "Ana Prado". Without a number the second step replaces an empty text and changes
    // nothing.
    return {
      nome: question
        .replace(/.*cliente:?\s*/is, "")
        .replace(telefone, "")
        .replace(/,?\s*(com )?(o )?telefone:?\s*/i, "")
        .replace(/[.!?,\s]+$/, ""),
      telefone,
    };
  }
  // Tools without a `busca` parameter get no arguments at all.
  return tool.parameters?.busca ? { busca: subjectOf(question) } : {};
}

/** Words of a question that do not belong to its subject. */
const around = new Set(
  (
    "a o as os um uma sao ao aos e de do da dos das para pra por com sobre em no na nos nas me que qual quais quem quanto quanta " +
    "quantos quantas como onde quando esta estao este neste nesta foi foram tem temos tenho ha ser vai vou quero preciso " +
    "faca fazer diga dizer mostre mostrar busque procure procurar ache achar veja ver liste lista listar imprima imprimir " +
    "resumo favor hoje agora semana mes dia dias proximo proximos proxima cliente clientes fornecedor fornecedores pessoa " +
    "produto produtos telefone contato contatos endereco email mail preco precos custa custam estoque nota notas fiscal danfe " +
    "anotado anotada anotacao anotacoes observacao observacoes cadastro conta contas pagar receber aberto abertas deve devem " +
    "devendo devedor devedores divida inadimplente inadimplentes inadimplencia atraso atrasado atrasados atrasada atrasadas " +
    "vencido vencidos vencida vencidas vence vencem pagamento pagamentos comprou compraram compra compras vendemos vendeu " +
    "vendido ultimo ultimos ultima ultimas pedido pedidos nos nossa nossos nosso ele ela eles nao ainda todos todas alguma algum coisa algo"
  ).split(" "),
);

/** The subject of a question: "Letícia Alves" in "Quanto a Letícia Alves está devendo?". */
function subjectOf(question: string): string {
  // Punctuation is removed only at the end of a word, so a number such as "2,5" stays whole.
  const words = question.replace(/[?!.,;:]+(?=\s|$)/g, "").split(/\s+/);
  // "São José" is a name, "são" a verb.
  const isOther = (word: string) => word === "São" || !around.has(fold(word).replace(/-/g, ""));
  // The subject runs from the first to the last word that is not in `around`, and words between
  // them stay even if they are. "Qual o preço do pão de queijo?" gives "pão de queijo", with its
  // "de". A question made up of such words alone, like "Quem está devendo?", gives "".
  const from = words.findIndex(isOther);
  return from < 0 ? "" : words.slice(from, words.findLastIndex(isOther) + 1).join(" ");
}

/** The tool for a question; of several, the one whose words cover most of it. */
export function toolFor(question: string, open: readonly Tool[]): Tool | undefined {
  // The score is the length of the matched text. "Quanto vendemos para a Padaria Aurora?" scores
  // 11 for `vendas_resumo` ("Quanto vend") and 21 for `compras_do_cliente` ("Quanto vendemos para
  // "). The extra 1000 puts a matching writing tool before the reading ones, since a request to
  // create something often names a customer or product too. The patterns must not have the `g`
  // flag, or `exec` and `test` would go on from the previous match.
  const said = ({ level, words }: Tool) =>
    (words.exec(question)?.[0].length ?? 0) + (level === "write" && words.test(question) ? 1000 : 0);
  // A score of 0 removes a tool, so a question that matches nothing gives undefined. `filter`
  // makes a new array, so sorting leaves `open` as it was.
  return open.filter(said).sort((one, other) => said(other) - said(one))[0];
}
