/** Reads documents of others, such as a customer's order or a supplier's bill, with an AI, and matches them with the company's records. */
import { PersonSchema, type PersonJson } from "#schema/person/person_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ServicoSchema, type ServicoJson } from "#schema/servico/servico_pb.js";
import { readNumber } from "../../../../src/core/format/numbers.ts";
import { readWorkbook, TooLong } from "../../../../src/core/format/readWorkbook.ts";
import { onlyCpfCnpj } from "../../../../src/core/format/text.ts";
import { readDocument as readCpfCnpj } from "../../../../src/modules/people/shared/columns.ts";
import type { Context } from "../../../core/context.ts";
import { invalid } from "../../../core/errors.ts";
import { fold } from "../../../core/filter.ts";
import { knownPicture } from "../../files/shared/knownPicture.ts";
import { findByCode } from "../../products/shared/find.ts";
import { askAi, defineAi, type AiImage } from "./askAi.ts";
import { closest, hasWords, isSameThing, mayBe, readLines, singular, tidyText } from "./words.ts";

interface DocumentRequest {
  texto?: string;
  imagem?: string;
  mimeType?: string;
  planilha?: string;
  nomeArquivo?: string;
  aiIntegrationId?: string;
}

/** Most characters of a document. */
const MOST_CHARACTERS = 60_000;
const MOST_UNPACKED = 20_000_000;
const tooLong = () => invalid("O documento é longo demais para ser lido de uma vez. Envie uma parte dele.", "texto");

function sheetText(file: string): string {
  const bytes = Buffer.from(file, "base64");
  if (bytes.subarray(0, 2).toString() !== "PK") return bytes.toString("utf8");
  try {
    // Limits for unpacking, so that huge files are not read whole.
    return readWorkbook(bytes, { bytes: MOST_UNPACKED, characters: MOST_CHARACTERS })
      .map((row) => row.join(";"))
      .join("\n");
  } catch (error) {
    if (error instanceof TooLong) throw tooLong();
    throw invalid("A planilha não pôde ser aberta. Salve-a como .xlsx ou .csv.", "planilha");
  }
}

const documentShape = {
  pessoa: { nome: "", cpfCnpj: "", telefone: "", email: "" },
  numero: "",
  observacoes: "",
  equipamento: { nome: "", marca: "", modelo: "", numeroSerie: "", defeito: "", acessorios: "" },
  condicaoPagamento: "",
  frete: 0,
  desconto: 0,
  itens: [{ nome: "", codigo: "", unidade: "", quantidade: 0, valor: 0 }],
  contas: [{ descricao: "", vencimento: "", valor: 0, documento: "" }],
};
export type ReadDocument = typeof documentShape;

const DAY = /\b(\d{2})\/(\d{2})\/(\d{4})\b/;
const MONEY = /(?:R\$\s*)?(\d[\d.]*,\d{2})\b/;
const amount = (text = "") => readNumber(text, 2) ?? 0;

/** "Energia elétrica 12/01/2027 350,90": a title for each line with a day and an amount. */
function readBills(text: string): ReadDocument["contas"] {
  return text.split(/\r?\n/).flatMap((line) => {
    const [whole = "", day, month, year] = DAY.exec(line) ?? [];
    const rest = line.replace(whole, " ");
    const [money = "", value] = MONEY.exec(rest) ?? [];
    if (!day || !value) return [];
    const descricao = rest
      .replace(money, " ")
      .replace(/[;|]+/g, " ")
      .replace(/\s+/g, " ")
      .replace(/\b(vencimento|valor|R\$)\b:?/gi, "")
      .trim();
    return [
      {
        descricao,
        vencimento: `${year}-${month}-${day}`,
        valor: amount(value),
        documento: /\b(?:doc|nf|nota)\D{0,4}(\d+)/i.exec(rest)?.[1] ?? "",
      },
    ];
  });
}

const labelled = (text: string, label: string) =>
  new RegExp(`^\\s*(?:${label})\\s*:\\s*(.+)$`, "im").exec(text)?.[1].trim() ?? "";

const reading = defineAi({
  id: "documento.ler",
  title: "Leitura de documentos",
  type: "image_with_text",
  instruction:
    "Leia o documento comercial. Em pessoa, quem o enviou ou pediu. Em itens, os produtos e serviços com quantidade e valor de cada unidade. Em equipamento, o aparelho, a máquina ou o veículo que alguém traz para conserto, com número de série ou placa. Em contas, o que há a pagar ou a receber, com vencimento AAAA-MM-DD. O que não estiver no documento fica vazio.",
  shape: documentShape,
  play: ({ texto: sent }: { texto: string }, _context, image) => {
    const texto = tidyText(sent);
    if (!texto.trim() && image) {
      const picture = knownPicture(image.data);
      if (!picture)
        throw invalid(
          "O modelo de demonstração não lê fotos nem PDFs escaneados como este. Envie um PDF com texto, uma planilha ou cole o texto.",
        );
      return {
        ...documentShape,
        itens: [{ nome: picture, codigo: "", unidade: "", quantidade: 1, valor: 0 }],
        contas: [],
      };
    }
    const contas = readBills(texto);
    return {
      pessoa: {
        nome: labelled(texto, "cliente|fornecedor|nome|benefici[áa]rio|empresa"),
        cpfCnpj: /\b(\d{2}\.?\d{3}\.?\d{3}\/?\d{4}-?\d{2}|\d{3}\.\d{3}\.\d{3}-\d{2})\b/.exec(texto)?.[1] ?? "",
        telefone: labelled(texto, "telefone|whatsapp|fone"),
        email: /[\w.+-]+@[\w-]+\.[\w.]+/.exec(texto)?.[0] ?? "",
      },
      numero: labelled(texto, "n[úu]mero|pedido"),
      observacoes: labelled(texto, "obs|observa[çc][õo]es"),
      equipamento: {
        nome: labelled(texto, "equipamento|aparelho|m[áa]quina|ve[íi]culo"),
        marca: labelled(texto, "marca"),
        modelo: labelled(texto, "modelo"),
        numeroSerie: labelled(texto, "placa|s[ée]rie|n[úu]mero de s[ée]rie"),
        defeito: labelled(texto, "defeito|problema"),
        acessorios: labelled(texto, "acess[óo]rios"),
      },
      condicaoPagamento: labelled(texto, "pagamento|condi[çc][ãa]o"),
      frete: amount(labelled(texto, "frete").replace(/^R\$\s*/, "")),
      desconto: amount(labelled(texto, "desconto").replace(/^R\$\s*/, "")),
      itens: readLines(texto)
        .filter(({ nome }) => !DAY.test(nome))
        .map((line) => ({ ...line, codigo: "", unidade: "" })),
      contas,
    };
  },
});

/** The text of a document request: what was typed, and the content of the spreadsheet. */
export function textOfDocument({ texto = "", planilha }: Pick<DocumentRequest, "texto" | "planilha">): string {
  const text = [texto, planilha ? sheetText(planilha) : ""].filter(Boolean).join("\n");
  if (text.length > MOST_CHARACTERS) throw tooLong();
  return text;
}

/** Reads a document with an AI. Call it outside of transactions. */
export async function readDocument(
  context: Context,
  { imagem, mimeType = "image/jpeg", nomeArquivo = "", aiIntegrationId, ...document }: DocumentRequest,
): Promise<ReadDocument> {
  const text = textOfDocument(document);
  if (!text.trim() && !imagem) throw invalid("Envie uma foto, um PDF ou uma planilha, ou cole o texto.", "texto");
  const image: AiImage | undefined = imagem
    ? { data: imagem.replace(/^data:[^,]*,/, ""), mimeType: mimeType || "image/jpeg" }
    : undefined;
  const read = await askAi(context, reading, { texto: text, nomeArquivo }, { integrationId: aiIntegrationId, image });
  // Normalise the CPF or CNPJ; drop an invalid one.
  return { ...read, pessoa: { ...read.pessoa, cpfCnpj: readCpfCnpj(read.pessoa.cpfCnpj) ?? "" } };
}

// --- What of it the company knows

/**
 * Whether the user may see people. Otherwise nobody is matched, or a document that he wrote himself would reveal customers'
 * data; the texts stay as read.
 */
export const seesPeople = (context: Context): boolean => context.can("cadastros.pessoa.consulta");
export const seesProducts = (context: Context): boolean => context.can("estoque.produto.consulta");

/** People whom a document may mean: by CPF or CNPJ, else by the exact name, else by all words of the name. */
function peopleMeant(context: Context, { nome, cpfCnpj }: ReadDocument["pessoa"]): PersonJson[] {
  if (!seesPeople(context)) return [];
  const people = context.records(PersonSchema);
  if (cpfCnpj) return people.list({ match: { cpfCnpj: onlyCpfCnpj(cpfCnpj) }, limit: 1 });
  if (!nome) return [];
  const found = people.list({ main: nome, limit: 20 });
  const namesakes = found.filter(({ name = "" }) => fold(name.trim()) === fold(nome.trim()));
  if (namesakes.length) return namesakes;
  return found.filter(({ name = "" }) => hasWords(name, nome));
}

/** The person meant by a document; nobody if several fit, so that the user chooses. */
export function knownPerson(context: Context, person: ReadDocument["pessoa"]): PersonJson | undefined {
  const [found, other] = peopleMeant(context, person);
  return other ? undefined : found;
}

/** The hint for the user when `knownPerson` finds nobody. */
export const unknownPerson = (context: Context, person: ReadDocument["pessoa"], unregistered: string): string =>
  peopleMeant(context, person).length > 1
    ? `"${person.nome}" pode ser mais de uma pessoa do cadastro: escolha a certa.`
    : unregistered;

const searchedWords = (nome: string) =>
  (nome.match(/[\p{L}\d]{3,}/gu) ?? [])
    .map(singular)
    .sort((one, other) => other.length - one.length)
    .slice(0, 4);

/** The service that the document means, unless the `product` that was found fits its words better. */
export function knownService(context: Context, nome: string, product?: ProdutoJson): ServicoJson | undefined {
  if (!context.can("cadastros.servico.consulta")) return undefined;
  const services = context.records(ServicoSchema);
  const found = searchedWords(nome).flatMap((main) => services.list({ main, match: { situacao: "ATIVO" }, limit: 60 }));
  const same = found.filter((service) => isSameThing(nome, service.nome ?? ""));
  const best = closest<ServicoJson | ProdutoJson>(
    nome,
    [...(product ? [product] : []), ...same],
    (one) => one.nome ?? "",
  );
  return same.find((service) => service === best);
}

/** The product meant by a document: by its code, else by its name; nothing in case of doubt. */
export function knownProduct(
  context: Context,
  { nome, codigo }: { nome: string; codigo?: string },
): ProdutoJson | undefined {
  if (!seesProducts(context)) return undefined;
  const [byCode] = codigo ? findByCode(context, codigo) : [];
  if (byCode && (byCode.codigoBarra === codigo || mayBe(nome, byCode))) return byCode;
  const words = searchedWords(nome);
  const products = context.records(ProdutoSchema);
  const found = new Map(
    words
      .flatMap((main) => products.list({ main, match: { situacao: "ATIVO" }, limit: 60 }))
      .map((product) => [product.id!, product]),
  );
  const same = [...found.values()].filter((product) => isSameThing(nome, product.nome ?? ""));
  return closest(nome, same, (product) => product.nome ?? "");
}
