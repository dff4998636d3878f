/** Suggestions for products: by photo, fiscal data, texts, and public databases. */
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { FabricanteSchema } from "#schema/fabricante/fabricante_pb.js";
import type { SugestaoFiscalJson } from "#schema/produto/ai_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { ProdutoService } from "#schema/produto/service_pb.js";
import { TributacaoSchema, type TributacaoJson } from "#schema/tributacao/tributacao_pb.js";
import { withoutTags } from "../../../src/core/format/markup.ts";
import { onlyNumber } from "../../../src/core/format/text.ts";
import { substituting, withheld } from "../../../src/modules/tax/shared/itemTaxes.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { fold } from "../../core/filter.ts";
import { rule } from "../../core/rules.ts";
import { askAi } from "../ai/shared/askAi.ts";
import { serviceCodeTable } from "../nfse/shared/codes.ts";
import type { StandardTable } from "../tax/shared/standard.ts";
import { ncmTable } from "../tax/shared/tables.ts";
import { fiscalData, productInPhoto, searchTexts, type FiscalQuestion } from "./productAi.ts";
import { publicProducts } from "./publicProducts.ts";

/**
 * Cap on the categories, makers and tax profiles offered to the AI in one question. Answers are
 * checked against the same lists, so a record beyond the cap can't be suggested.
 */
const MOST_CHOICES = 300;

rule(ProdutoService.method.leFotoIa, async ({ imagem = "", mimeType = "image/jpeg", aiIntegrationId }, context) => {
  if (!imagem) throw invalid("Envie uma foto do produto.", "imagem");
  // Both lists serve twice: they go to the AI as its choices, and below they decide whether an id
  // in its answer counts.
  const categorias = context
    .records(CategoriaSchema)
    .list({ limit: MOST_CHOICES })
    .map(({ id = "", nome = "" }) => ({ id, nome }));
  const fabricantes = context
    .records(FabricanteSchema)
    .list({ limit: MOST_CHOICES })
    .map(({ id = "", nome = "" }) => ({ id, nome }));
  const read = await askAi(
    context,
    productInPhoto,
    { categorias, fabricantes },
    { integrationId: aiIntegrationId, image: { data: imagem, mimeType } },
  );
  // The two ids are taken out of the answer here and put back only if they stand in the lists
  // sent. An invented id thus drops out together with its name, while the other fields read from
  // the photo stay.
  const { categoriaId, fabricanteId, duvidas, ...produto } = read;
  const category = categorias.find(({ id }) => id === categoriaId);
  const maker = fabricantes.find(({ id }) => id === fabricanteId);
  return {
    produto: {
      ...produto,
      ...(category && { categoriaId, categoriaNome: category.nome }),
      ...(maker && { fabricanteId, fabricanteNome: maker.nome }),
    },
    avisos: duvidas.filter(Boolean),
  };
});

/** Number of products classified in one call. */
const MOST_PRODUCTS = 20;
/**
 * Used at three places: rows fetched for each word, NCMs offered for a product, and services
 * offered for a product.
 */
const MOST_CODES = 25;

/** Rows of a table with a word from the product's name or category. Words are shortened to their stem, which also matches the plural. */
function rowsLike<Row extends object>(table: StandardTable<Row>, { nome = "", categoriaNome = "" }: ProdutoJson) {
  // Takes words of four letters or more, without repeats, and at most six. The name comes first,
  // so words of the category are the first to be cut. "Café torrado e moído 500 g" gives Café,
  // torrado and moído.
  const words = [...new Set(`${nome} ${categoriaNome}`.match(/[\p{L}]{4,}/gu) ?? [])].slice(0, 6);
  // Drops the last letter but keeps at least four: "torrado" is searched as "torrad", "Café" stays
  // whole. Rows found by several words come back repeatedly, so the callers remove duplicates.
  return words.flatMap((word) => table.list({ main: word.slice(0, Math.max(4, word.length - 1)), limit: MOST_CODES }));
}

type AskedProduct = FiscalQuestion["produtos"][number];

function ncmsFor(context: Context, product: ProdutoJson): AskedProduct["ncms"] {
  const table = ncmTable(context);
  // The product's present NCM goes in front of the rows found by words, so that the cut to
  // MOST_CODES can't remove it.
  const own = product.ncm ? table.find(product.ncm) : undefined;
  const found = [...(own ? [own] : []), ...rowsLike(table, product)];
  // Discontinued codes are dropped before the cut, so they take no places, and this applies to the
  // product's own code as well. A Map keeps the place of a key's first entry, so the own code
  // stays in front even if the word search finds it again.
  return [...new Map(found.filter(({ descontinuado }) => !descontinuado).map((one) => [one.codigo!, one])).values()]
    .slice(0, MOST_CODES)
    .map(({ codigo = "", descricao = "", cests = [] }) => ({ codigo, descricao, cests }));
}

/** Products with an NCM are no services. */
function servicesFor(context: Context, product: ProdutoJson): AskedProduct["servicos"] {
  if (product.ncm) return [];
  const found = rowsLike(serviceCodeTable(context), product);
  // Rows that share a national code become one choice. It keeps the place of the first row and
  // takes the name of the last.
  return [...new Map(found.map(({ codigoNacional = "", nome = "" }) => [codigoNacional, nome])).entries()]
    .slice(0, MOST_CODES)
    .map(([codigo, nome]) => ({ codigo, nome }));
}

/** Whether the profile is for goods with ICMS charged in advance for the whole chain. */
const isSubstituted = ({ icmsPorRegime = {} }: TributacaoJson): boolean =>
  Object.values(icmsPorRegime).some(({ cst = "" }) => substituting.has(cst) || withheld.has(cst));

/** The most frequent tax profile in the product's category. */
function usualProfile(context: Context, { categoriaId }: ProdutoJson): string {
  if (!categoriaId) return "";
  // Reads the value of the first entry, so the order in which countValues returns its entries
  // matters. A category without entries gives an empty text, which then matches no profile.
  const [usual] = context.records(ProdutoSchema).countValues({ fieldName: "tributacaoId" }, { match: { categoriaId } });
  return usual?.[0] ?? "";
}

rule(ProdutoService.method.sugereFiscalIa, async ({ ids = [], produto, aiIntegrationId }, context) => {
  // A product sent in the request goes before the ids, which are then ignored. Ids after the first
  // 20, and those without a record, are left out silently, and an error comes only if nothing
  // remains.
  const products = produto
    ? [produto]
    : ids.slice(0, MOST_PRODUCTS).flatMap((id) => context.records(ProdutoSchema).find(id) ?? []);
  if (!products.length) throw invalid("Escolha os produtos que a IA deve classificar.", "ids");
  // Keyed by id because the profiles are needed three times: to match the usual profile, to list
  // the choices, and to check the AI's answer.
  const profiles = new Map(
    context
      .records(TributacaoSchema)
      .list({ limit: MOST_CHOICES })
      .map((one) => [one.id!, one]),
  );
  // The position in the list serves as the id, as a product sent in the request may have none yet.
  // Answers are found again by the same position, so the products must keep their order until the
  // suggestions are built.
  const asked = products.map((product, index) => {
    const usual = usualProfile(context, product);
    // Ids are compared without case.
    const tributacaoUsual = [...profiles.keys()].find((id) => fold(id) === fold(usual)) ?? "";
    return {
      id: String(index),
      nome: product.nome ?? "",
      categoria: product.categoriaNome ?? "",
      ncms: ncmsFor(context, product),
      servicos: servicesFor(context, product),
      tributacaoUsual,
    };
  });
  const tributacoes = [...profiles.values()].map(({ id = "", nome = "" }) => ({ id, nome }));
  const { itens } = await askAi(
    context,
    fiscalData,
    { produtos: asked, tributacoes },
    { integrationId: aiIntegrationId },
  );
  const sugestoes = products.map((product, index): SugestaoFiscalJson => {
    // The AI may skip a product. Its suggestion then still carries the product's id and name, so
    // there is one suggestion for each product asked about.
    const answer = itens.find(({ id }) => id === String(index));
    const code = onlyNumber(answer?.ncm);
    const row = ncmTable(context).find(code);
    // A discontinued row stays in "row", which chooses the wording of the warning, but not in
    // "known", which decides whether the code is suggested.
    const known = row?.descontinuado ? undefined : row;
    const profile = profiles.get(answer?.tributacaoId ?? "");
    // A service is looked up only where no valid NCM came out, so a suggestion never holds both.
    const service = !known && answer?.servico ? serviceCodeTable(context).find(answer.servico) : undefined;
    // Do not take over unknown or former codes, with which notes would be rejected.
    const fault = row ? "não vale mais" : "não está na tabela";
    // The warning about a refused code replaces the AI's own remark.
    const aviso = code && !known ? `A IA sugeriu o NCM ${code}, que ${fault}.` : answer?.aviso;
    // Parts without a checked value are left out altogether. For the CEST, the AI's answer is
    // tried first and then the product's present one, and either must be listed under the NCM. The
    // CNAE is filled in only where the service has exactly one, as otherwise someone has to
    // choose.
    return {
      produtoId: product.id,
      produtoNome: product.nome,
      motivo: answer?.motivo,
      aviso,
      ...(known && {
        ncm: {
          codigo: known.codigo,
          descricao: known.descricao,
          cest: [answer!.cest, product.cest ?? ""].find((cest) => known.cests?.includes(cest)) ?? "",
        },
      }),
      ...(service && {
        servicoNfse: {
          codigoServicoId: service.id,
          codigoServicoCodigo: service.codigo,
          codigoServicoNome: service.nome,
          cnaeCodigo: service.cnaes?.length === 1 ? service.cnaes[0] : "",
          codigoNbs: onlyNumber(service.nbs?.codigo),
        },
      }),
      ...(profile && { tributacao: { id: profile.id, nome: profile.nome, substituicao: isSubstituted(profile) } }),
    };
  });
  return { sugestoes };
});

rule(
  ProdutoService.method.generateSeoMeta,
  async ({ id = "", additionalInstructions = "", aiIntegrationId }, context) => {
    const {
      nome = "",
      categoriaNome = "",
      fabricanteNome = "",
      descricao = "",
    } = context.records(ProdutoSchema).get(id);
    // Tags are removed before the cut, so the 2000 characters are spent on text and no tag is cut
    // in half.
    const question = {
      nome,
      categoria: categoriaNome,
      fabricante: fabricanteNome,
      descricao: withoutTags(descricao, " ").slice(0, 2000),
      instrucoes: additionalInstructions,
    };
    const {
      titulo,
      descricao: text,
      endereco,
      palavras,
    } = await askAi(context, searchTexts, question, { integrationId: aiIntegrationId });
    // Without an address from the AI, the name is used. Each run of other characters becomes one
    // hyphen, so at most one is left to trim at either end: "mel silvestre (300 g)" becomes
    // "mel-silvestre-300-g-" and then "mel-silvestre-300-g".
    const slug = fold(endereco || nome)
      .replace(/[^a-z\d]+/g, "-")
      .replace(/^-|-$/g, "");
    // The lengths are enforced here, whatever the AI returns.
    return {
      metaTitle: titulo.slice(0, 160),
      metaDescription: text.slice(0, 320),
      slug,
      keywords: palavras.filter(Boolean),
    };
  },
);

/** Simulates the public databases of products. */
rule(ProdutoService.method.consultaDadosPublicos, ({ codigoBarra = "", nome = "" }) => {
  // A blank name gives no words. The check of the length below is needed because "every" is true
  // for an empty list and would return all products. A barcode, if given, decides alone, and the
  // name is ignored.
  const words = fold(nome).split(/\s+/).filter(Boolean);
  const produtos = publicProducts.filter((product) =>
    codigoBarra
      ? product.codigoBarra === codigoBarra.trim()
      : words.length > 0 && words.every((word) => fold(`${product.nome} ${product.marca}`).includes(word)),
  );
  return { produtos: produtos.slice(0, 20) };
});
