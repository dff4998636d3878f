/** Proposals by an AI for supplier's notes: notes read from photos, products for items, and prices. */
import { NfeEntradaService } from "#schema/nfe/service_pb.js";
import { ProdutoSchema, type ProdutoJson } from "#schema/produto/produto_pb.js";
import { CategoriaSchema } from "#schema/categoria/categoria_pb.js";
import { isValidAccessKey } from "../../../src/core/brazil/accessKey.ts";
import { fromCents, percentOf, round, toCents } from "../../../src/core/money/money.ts";
import { cleanKey } from "../../../src/modules/nfe/shared/accessKey.ts";
import { precoDeVenda } from "../../../src/modules/products/shared/prices.ts";
import { invalid } from "../../core/errors.ts";
import { callRule, rule } from "../../core/rules.ts";
import { askAi, defineAi } from "../ai/shared/askAi.ts";
import { knownProduct } from "../ai/shared/documents.ts";
import { closest, isSameThing } from "../ai/shared/words.ts";
import { parentOf } from "../products/shared/prices.ts";
import { linkedTo } from "./shared/incoming.ts";
import { demandOpen, keepNote, noteOf } from "./shared/notes.ts";

const { method } = NfeEntradaService;

/**
 * The one thing taken from the photo is the access key. An empty chave is the agreed answer in
 * case of doubt, since the note is later looked up by this key alone and a guessed character would
 * lead astray.
 */
const noteInPhoto = defineAi({
  id: "nfe.foto",
  title: "Notas de fornecedores por foto",
  type: "image_with_text",
  instruction:
    "A foto mostra um DANFE. Responda a chave de acesso, com os 44 caracteres, exatamente como impressa. Sem certeza de todos, deixe-a vazia.",
  shape: { chave: "" },
  // The other two definitions compute an answer from their input. Here the input is an empty
  // object and the photo goes separately, so there is nothing to compute from, and the user is
  // told of the two other ways in.
  play: () => {
    throw invalid("O modelo de demonstração não lê fotos de notas. Digite a chave de acesso ou importe o XML.");
  },
});

rule(method.importaImagem, async ({ imagem = "", aiIntegrationId }, context) => {
  // A data URL such as "data:image/png;base64,iVBO" gives mimeType "image/png" and data "iVBO".
  // Text of any other form doesn't match, so the empty array makes both defaults apply and the
  // next line refuses it. The s flag lets the data contain line breaks.
  const [, mimeType = "", data = ""] = /^data:(image\/[\w+.-]+);base64,(.+)$/s.exec(imagem) ?? [];
  if (!data) throw invalid("Envie uma foto da nota.", "imagem");
  const { chave } = await askAi(
    context,
    noteInPhoto,
    {},
    { integrationId: aiIntegrationId, image: { data, mimeType } },
  );
  // The model's answer is free text, so it is cleaned and has to pass as a key before anything is
  // looked up with it.
  const key = cleanKey(chave);
  if (!isValidAccessKey(key))
    throw invalid("A chave de acesso não pôde ser lida na foto. Fotografe mais de perto ou digite a chave.");
  // From here on the import is the same as for a typed key: the content of the note comes from
  // that rule, and nothing but the key from the photo. A missing nfe gets its own message, because
  // the key itself was readable.
  const { nfe } = await callRule(method.importaPelaChave, { chave: key }, context);
  if (!nfe) throw invalid("A chave foi lida, mas a SEFAZ ainda não tem esta nota. Tente mais tarde ou importe o XML.");
  return { nfe, avisos: [] };
});

/** Number of candidate products sent to the model for each item. */
const MOST_CANDIDATES = 12;

const linkItems = defineAi({
  id: "nfe.vinculos",
  title: "Vínculo de itens de fornecedores",
  instruction:
    "Para cada item da nota, escolha entre os candidatos o mesmo produto, na mesma embalagem, e diga o motivo em poucas palavras. Sem certeza, deixe produtoId vazio e sugira uma categoria da lista.",
  shape: { itens: [{ itemId: "", produtoId: "", categoriaId: "", motivo: "" }] },
  // Computes the links from names alone. A candidate has to pass isSameThing before the closest
  // one is chosen; the category is looked for when none passes, so an answer carries a product or
  // a category, not both.
  play: ({
    itens,
    categorias,
  }: {
    itens: { itemId: string; nome: string; candidatos: { id: string; nome: string }[] }[];
    categorias: { id: string; nome: string }[];
  }) => ({
    itens: itens.map(({ itemId, nome, candidatos }) => {
      const same = closest(
        nome,
        candidatos.filter((one) => isSameThing(nome, one.nome)),
        (one) => one.nome,
      );
      if (same) return { itemId, produtoId: same.id, categoriaId: "", motivo: `O nome é parecido com "${same.nome}"` };
      const group = closest(nome, categorias, (one) => one.nome);
      return {
        itemId,
        produtoId: "",
        categoriaId: group?.id ?? "",
        motivo: group ? `Parece ser da categoria ${group.nome}` : "",
      };
    }),
  }),
});

rule(method.vinculaItensIa, async ({ id, aiIntegrationId }, context) => {
  const note = noteOf(context, id, "nfeentrada");
  demandOpen(note);
  // Items that already have a product are not asked about, so running this again works on what is
  // still open.
  const open = (note.produtos ?? []).filter(({ produtoId }) => !produtoId);
  const products = context.records(ProdutoSchema);
  // Searches by the three longest words of at least three letters or digits, as long words tell
  // products apart best. "QUEIJO MINAS 500 G" is searched by QUEIJO, MINAS and 500. The map drops
  // products found by several words, and those of the longest word come first when the list is cut
  // to 12.
  const candidatesFor = (name: string): ProdutoJson[] => {
    const words = (name.match(/[\p{L}\d]{3,}/gu) ?? []).sort((one, other) => other.length - one.length).slice(0, 3);
    const found = new Map(
      words
        .flatMap((main) => products.list({ main, match: { situacao: "ATIVO" }, limit: MOST_CANDIDATES }))
        .map((one) => [one.id!, one]),
    );
    return [...found.values()].slice(0, MOST_CANDIDATES);
  };
  const itens = open.map(({ id: itemId = "", produtoNomeNfe = "" }) => ({
    itemId,
    nome: produtoNomeNfe,
    candidatos: candidatesFor(produtoNomeNfe).map((one) => ({ id: one.id!, nome: one.nome ?? "" })),
  }));
  const categories = context.records(CategoriaSchema).list({ limit: 200 });
  // With no open items the model isn't asked, but the transaction below still runs and marks the
  // note as processed.
  const answer = itens.length
    ? (
        await askAi(
          context,
          linkItems,
          { itens, categorias: categories.map(({ id: own = "", nome = "" }) => ({ id: own, nome })) },
          { integrationId: aiIntegrationId },
        )
      ).itens
    : [];
  // The model is awaited before the transaction starts, so the callback runs without waiting for
  // anything outside.
  return context.transaction(() => {
    // Read the note again: items may have been linked by hand meanwhile.
    const now = noteOf(context, id, "nfeentrada");
    // The note may also have been closed while the model was answering, so the first check is not
    // enough.
    demandOpen(now);
    let vinculados = 0;
    let categorizados = 0;
    const told: { itemId: string; motivo: string }[] = [];
    const produtos = (now.produtos ?? []).map((item) => {
      const found = answer.find(({ itemId }) => itemId === item.id);
      if (!found || item.produtoId) return item;
      // An id counts only if it was offered for this very item. One that the model made up, or
      // took from another item, is ignored, though its category may still be used.
      const isOffered = itens
        .find(({ itemId }) => itemId === item.id)
        ?.candidatos.some((one) => one.id === found.produtoId);
      const product = isOffered ? products.find(found.produtoId) : undefined;
      const category = categories.find((one) => one.id === found.categoriaId);
      if (!product && !category) return item;
      told.push({ itemId: item.id!, motivo: found.motivo });
      if (product) {
        vinculados++;
        return linkedTo(context, item, product, "Vinculado com IA");
      }
      categorizados++;
      // The check above leaves a category here, since there is no product. The item gets no
      // produtoId, so it counts as open in the next run.
      return { ...item, categoriaId: category!.id, categoriaNome: category!.nome };
    });
    const nfe = keepNote(context, { ...now, produtos, entradaIaVinculoExecutado: true });
    return { itens: told, vinculados, categorizados, nfe };
  });
});

const suggestPrices = defineAi({
  id: "nfe.precos",
  title: "Preços de venda na entrada",
  instruction:
    "Sugira o preço de venda à vista de cada item pela margem com que ele, ou produtos da mesma categoria, são vendidos hoje, com final comercial. Nunca abaixo do custo. Diga o motivo em poucas palavras. Sem base, deixe preco 0.",
  shape: { itens: [{ itemId: "", preco: 0, motivo: "" }] },
  // Keeps the item's own margin if it was sold above its former cost, otherwise takes that of the
  // category. Former cost 10 and price 15 make 50%; a new cost of 12 then gives 18.00, which
  // becomes 18.90. Without a margin or a cost, the price is 0, which means no proposal.
  play: ({
    itens,
  }: {
    itens: { itemId: string; custo: number; custoAnterior: number; precoAtual: number; margemCategoria: number }[];
  }) => ({
    itens: itens.map(({ itemId, custo, custoAnterior, precoAtual, margemCategoria }) => {
      const own = custoAnterior > 0 && precoAtual > custoAnterior ? (precoAtual / custoAnterior - 1) * 100 : 0;
      const margin = own || margemCategoria;
      if (!margin || !custo) return { itemId, preco: 0, motivo: "" };
      // Reckoned in whole cents, so that the rounding below is exact: 1790 stays 1790, while 1791
      // becomes 1890.
      const exact = toCents(custo) + percentOf(toCents(custo), margin);
      // Round up to a price that ends in ,90.
      const preco = fromCents(Math.ceil((exact - 90) / 100) * 100 + 90);
      return {
        itemId,
        preco,
        motivo: `${own ? "Mantém a margem atual" : "Usa a margem da categoria"}, de ${Math.round(margin)}%`,
      };
    }),
  }),
});

// Returns proposals and leaves the note as it is; whoever calls this decides which prices to take
// over.
rule(method.sugerePrecosIa, async ({ id, aiIntegrationId }, context) => {
  const note = noteOf(context, id, "nfeentrada");
  demandOpen(note);
  const products = context.records(ProdutoSchema);
  const margins = new Map<string, number>();
  // The median margin, in percent, of up to 100 active products of the category. Products without
  // a cost, or not sold above it, are left out. Results are kept per category, including 0, hence
  // the comparison with undefined.
  const categoryMargin = (categoriaId = ""): number => {
    if (!categoriaId) return 0;
    const known = margins.get(categoriaId);
    if (known !== undefined) return known;
    const own = products
      .list({ match: { categoriaId, situacao: "ATIVO" }, limit: 100 })
      .flatMap(({ precoCusto = 0, valorUnitario = 0 }) =>
        Number(precoCusto) > 0 && Number(valorUnitario) > Number(precoCusto)
          ? [(Number(valorUnitario) / Number(precoCusto) - 1) * 100]
          : [],
      )
      .sort((one, other) => one - other);
    // Margins of 20, 30 and 80 give 30, so one extreme product hardly counts. With an even number
    // the upper of the two middle ones is taken, and an empty list gives 0.
    const middle = own[Math.floor(own.length / 2)] ?? 0;
    margins.set(categoriaId, middle);
    return middle;
  };
  const itens = (note.produtos ?? []).flatMap((item) => {
    // An item without a link may still be recognised by its name, but such a product lends nothing
    // except its category. Former cost and current price stay 0 below unless the item has a
    // produtoId.
    const product = products.find(item.produtoId ?? "") ?? knownProduct(context, { nome: item.produtoNomeNfe ?? "" });
    // The supplier's unit may hold several of the shop's: a box at 30.00 with factor 12 costs 2.5
    // apiece. A missing or zero factor counts as 1.
    const factor = Number(item.conversaoFator) || 1;
    const custo = round(Number(item.valorUnitario) / factor, 4);
    return [
      {
        itemId: item.id!,
        nome: item.produtoNomeNfe ?? "",
        custo,
        custoAnterior: item.produtoId ? Number(product?.precoCusto ?? 0) : 0,
        precoAtual: item.produtoId && product ? precoDeVenda(product, "avista", parentOf(context, product)) : 0,
        margemCategoria: categoryMargin(item.categoriaId || product?.categoriaId),
      },
    ];
  });
  if (!itens.length) return { itens: [] };
  const answer = await askAi(context, suggestPrices, { itens }, { integrationId: aiIntegrationId });
  // The instruction forbids prices below cost, but the limit is enforced here. An itemId that was
  // not asked about has a cost of Infinity, so its price is dropped too.
  const costs = new Map(itens.map(({ itemId, custo }) => [itemId, custo]));
  return {
    itens: answer.itens
      .filter(({ itemId, preco }) => preco > 0 && preco >= (costs.get(itemId) ?? Infinity))
      .map(({ itemId, preco, motivo }) => ({ itemId, precoAvista: preco, motivo })),
  };
});
