/** Questions on products for an AI. */
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { defineAi } from "../ai/shared/askAi.ts";
import { closest, sentence } from "../ai/shared/words.ts";
import { knownPicture } from "../files/shared/knownPicture.ts";

/**
 * A choice offered to the model: it answers with the id, and the name tells it what the id stands
 * for.
 */
export interface Named {
  id: string;
  nome: string;
}

/**
 * The shape lists the fields of the answer with an empty value of each type. play produces such an
 * answer for the demonstration model, without reading the photo: it only recognizes known
 * pictures.
 */
export const productInPhoto = defineAi({
  id: "produto.foto",
  title: "Cadastro de produto por foto",
  type: "image_with_text",
  instruction:
    "A foto mostra um produto ou o seu rótulo. Responda o que se lê nela; o que não se lê fica vazio. Escolha categoria e fabricante somente pelas listas. pesoLiquido em quilos. Em duvidas, o que o usuário precisa conferir.",
  shape: {
    nome: "",
    un: "",
    codigoBarra: "",
    descricao: "",
    pesoLiquido: 0,
    categoriaId: "",
    fabricanteId: "",
    duvidas: [""],
  },
  play: ({ categorias }: { categorias: Named[]; fabricantes: Named[] }, _context: Context, image) => {
    // Without an image, or with one that is not among the known pictures, nome stays empty and the
    // user gets an error instead of an invented product.
    const nome = image && knownPicture(image.data);
    if (!nome)
      throw invalid(
        "O modelo de demonstração não reconheceu esta foto. Ele conhece as fotos do banco de imagens dos arquivos.",
      );
    // Only the name is known here, so barcode and maker stay empty, the weight stays 0, and
    // duvidas asks the user to look at what is missing. If no category comes close to the name,
    // its id is empty too.
    return {
      nome,
      un: "UN",
      codigoBarra: "",
      descricao: sentence(nome),
      pesoLiquido: 0,
      categoriaId: closest(nome, categorias, (one) => one.nome)?.id ?? "",
      fabricanteId: "",
      duvidas: ["O código de barras não aparece na foto.", "Confira o peso na embalagem."],
    };
  },
});

/**
 * Each product brings its own candidates, so the answer can be chosen from short lists instead of
 * from whole tables.
 */
export interface FiscalQuestion {
  produtos: {
    id: string;
    nome: string;
    categoria: string;
    ncms: { codigo: string; descricao: string; cests: string[] }[];
    /** Codes for notes of services, for products such as software that have no NCM. */
    servicos: { codigo: string; nome: string }[];
    /**
     * play passes it on as the answer's tributacaoId. If it is empty, the sentence with the reason
     * leaves out the part about similar products.
     */
    tributacaoUsual: string;
  }[];
  tributacoes: Named[];
}

/**
 * Answers with one entry per product, tied to the question by id. In play an entry has either an
 * NCM or a service code, or neither, but not both.
 */
export const fiscalData = defineAi({
  id: "produto.fiscal",
  title: "Dados fiscais de produtos",
  instruction:
    "Classifique cada produto: escolha o NCM entre os candidatos, o CEST dele quando houver, e a tributação entre as da empresa. Explique em uma frase (motivo) e diga em aviso o que um contador deve conferir. Sem candidato certo, deixe ncm vazio. O que a lei tem por serviço, como uma licença de software, não tem NCM: escolha o código em servicos.",
  shape: { itens: [{ id: "", ncm: "", cest: "", servico: "", tributacaoId: "", motivo: "", aviso: "" }] },
  play: ({ produtos }: FiscalQuestion) => ({
    itens: produtos.map(({ id, nome, categoria, ncms, servicos, tributacaoUsual }) => {
      // The name alone is tried first. The category joins in only when that finds nothing, so it
      // cannot draw a clear name towards another code.
      const ncm =
        closest(nome, ncms, ({ descricao }) => descricao) ??
        closest(`${nome} ${categoria}`, ncms, ({ descricao }) => descricao);
      // Services are considered only when no NCM fits; otherwise a product could end up with both
      // codes.
      const service = ncm ? undefined : closest(nome, servicos, (row) => row.nome);
      // A product without an NCM still gets its entry, so the caller finds an answer for each id.
      // The warning depends on whether a service was found instead.
      if (!ncm)
        return {
          id,
          ncm: "",
          cest: "",
          servico: service?.codigo ?? "",
          tributacaoId: tributacaoUsual,
          motivo: service ? `O nome combina com o serviço "${service.nome}".` : "",
          aviso: service
            ? "Vai para a nota de serviços: confirme o código com a prefeitura."
            : "Nenhum NCM da tabela combina com o nome. Escreva nele o que o produto é.",
        };
      // Takes the first CEST of the chosen NCM, or leaves it empty if there is none. Having any
      // CEST also triggers the warning about tax substitution.
      return {
        id,
        ncm: ncm.codigo,
        cest: ncm.cests[0] ?? "",
        servico: "",
        tributacaoId: tributacaoUsual,
        motivo: `O nome combina com "${ncm.descricao}"${tributacaoUsual ? ", e produtos parecidos usam esta tributação" : ""}.`,
        aviso: ncm.cests.length ? "Produto com CEST: confirme a substituição tributária no seu estado." : "",
      };
    }),
  }),
});

export const searchTexts = defineAi({
  id: "produto.busca",
  title: "Textos para buscadores",
  instruction:
    "Escreva título (até 60 caracteres), descrição (até 155), endereço curto com hifens e até 8 palavras-chave para a página do produto, somente com os fatos dados e as instruções.",
  shape: { titulo: "", descricao: "", endereco: "", palavras: [""] },
  // For "Mel silvestre" in "Méis e própolis" the keywords are mel, silvestre, méis and própolis:
  // words of at least three letters or digits, in lower case, without repeats, at most eight.
  // Title and description are cut at 60 and 155 characters, even in the middle of a word. The
  // address is the plain name.
  play: ({
    nome,
    categoria,
    fabricante,
  }: {
    nome: string;
    /**
     * May be empty, like fabricante: the description then leaves out the phrase that would mention
     * it, and the title omits its separator when there is no maker.
     */
    categoria: string;
    fabricante: string;
    descricao: string;
    instrucoes: string;
  }) => ({
    titulo: [nome, fabricante].filter(Boolean).join(" | ").slice(0, 60),
    descricao: sentence(
      `Compre ${nome}${fabricante ? ` da ${fabricante}` : ""}${categoria ? ` e outros produtos de ${categoria.toLowerCase()}` : ""}. Retire na loja ou receba em casa`,
    ).slice(0, 155),
    endereco: nome,
    palavras: [...new Set(`${nome} ${categoria}`.toLowerCase().match(/[\p{L}\d]{3,}/gu) ?? [])].slice(0, 8),
  }),
});
