/** The card that shows a product of the list without opening it. */
import type { ProdutoJson, ProdutoMediaJson } from "#schema/produto/produto_pb.js";
import { toNumber } from "@/core/format/numbers";
import { sanitizeHtml } from "@/core/format/html";
import { rendimentoDe } from "./shared/composition";
import { isVideo } from "./record";

/**
 * One component of a composed product, already divided down to a single unit of that product.
 */
interface PreviewPart {
  nome: string;
  un: string;
  /** For one unit of the product. */
  quantidade: number;
  /**
   * quantidade times the component's unit price, not the unit price itself.
   */
  valor: number;
}

export interface ProductPreview {
  nome: string;
  codigo: string;
  referencias: string;
  categoria: string;
  fabricante: string;
  fotos: string[];
  foto: string;
  descricao: string;
  aplicacao: string;
  aplicacoes: string[];
  composicao: PreviewPart[];
  composicaoTotal: number;
  composicaoFicha: boolean;
  rendimento: number;
}

/**
 * Photos may carry their address in either of two members; addressOf prefers url.
 */
type Photo = ProdutoMediaJson & { urlDownload?: string };

const addressOf = ({ url, urlDownload }: Photo) => url || urlDownload || "";

/** Every photo once, the cover first. */
export function fotosDoProduto({ primaryMedia, foto, media, fotos }: ProdutoJson): string[] {
  // The two lists are not merged: fotos counts only when media is missing or empty.
  const photos = (media?.length ? media : (fotos ?? [])) as Photo[];
  const cover = primaryMedia?.url || foto?.urlDownload || "";
  // A Set keeps the first place of a repeated address, so the cover stays in front: cover "a" with
  // photos "b" and "a" gives "a", "b". Photos without an address are dropped at the end.
  return [...new Set([cover, ...photos.filter((photo) => !isVideo(photo)).map(addressOf)])].filter(Boolean);
}

/** The text behind rich text; each paragraph and item in a line of its own. */
export function plainText(html = ""): string {
  // textContent joins neighbouring elements without a break, so a newline is put after each
  // closing block tag and br first: "<p>A</p><p>B</p>" would otherwise read "AB".
  const page = new DOMParser().parseFromString(
    sanitizeHtml(html.replace(/<\/(p|li|div|h\d|tr)>|<br\s*\/?>/gi, "$&\n")),
    "text/html",
  );
  // Spaces and tabs shrink to one space, then blank lines and the spaces around breaks to a single
  // newline.
  return (page.body.textContent ?? "")
    .replace(/[ \t]+/g, " ")
    .replace(/\s*\n\s*/g, "\n")
    .trim();
}

export function composicaoDoPreview(
  product: ProdutoJson,
): Pick<ProductPreview, "composicao" | "composicaoTotal" | "composicaoFicha" | "rendimento"> {
  // Components stored on a product that is not marked composto are ignored.
  const items = product.composto ? (product.composicao ?? []) : [];
  if (!items.length) return { composicao: [], composicaoTotal: 0, composicaoFicha: false, rendimento: 0 };
  const yields = rendimentoDe(product);
  const composicao = items.map(({ nome, un = "", quantidade, valorUnitario }) => {
    // The recipe's quantities are for the whole yield: 5 kg for a yield of 10 is 0.5 per unit, and
    // at a price of 4 the part costs 2.
    const perUnit = toNumber(quantidade) / yields;
    return { nome: nome || "—", un, quantidade: perUnit, valor: perUnit * toNumber(valorUnitario) };
  });
  // rendimento is the product's own figure as a number, while the division above uses what
  // rendimentoDe returns.
  return {
    composicao,
    composicaoTotal: composicao.reduce((total, { valor }) => total + valor, 0),
    composicaoFicha: Boolean(product.composicaoFixa),
    rendimento: toNumber(product.rendimento),
  };
}

export function dadosDetalheProduto(product: ProdutoJson): ProductPreview {
  const fotos = fotosDoProduto(product);
  const aplicacao = plainText(product.aplicacao);
  // The Set lists a codigoReferencia that is also among the codes once.
  return {
    nome: product.nome || "Detalhes do produto",
    codigo: product.codigoProduto ?? "",
    referencias: [...new Set([...(product.codes ?? []), product.codigoReferencia])].filter(Boolean).join(", "),
    categoria: product.categoriaNome ?? "",
    fabricante: product.fabricanteNome ?? "",
    fotos,
    foto: fotos[0] ?? "",
    descricao: plainText(product.descricao),
    aplicacao,
    aplicacoes: aplicacao
      .split(/\n|;/)
      .map((item) => item.trim())
      .filter(Boolean),
    ...composicaoDoPreview(product),
  };
}

interface Place {
  photos: number;
  expanded: boolean;
  parts?: number;
  /** The thumbnail that the card belongs to, while it is in the page. */
  anchor?: { right: number; top: number };
  window: { width: number; height: number };
}

/** Where the card stands, in pixels of the window. */
export function posicaoPreview({ photos, expanded, parts = 0, anchor, window }: Place) {
  // The enlarged card leaves 8 pixels on each side of a narrow window.
  const width = expanded ? Math.min(560, window.width - 16) : 360;
  // Counts 22 pixels a row, with one row and 22 pixels extra: 3 parts take 4 * 22 + 22 = 110. From
  // 8 parts on it stays at 220.
  const composition = parts ? Math.min(parts + 1, 9) * 22 + 22 : 0;
  // The composition adds height only to the small card; the enlarged one asks for 720 in any case.
  const height = Math.min(window.height - 16, expanded ? 720 : (photos ? 480 : 280) + composition);
  // Stands 8 pixels right of the thumbnail, or further left where it would overflow: with
  // anchor.right 1000 in a window of 1280, 1008 becomes 1280 - 360 - 8 = 912. The outer maximum
  // wins in a narrow window and keeps the left edge visible.
  const left = anchor
    ? Math.max(8, Math.min(anchor.right + 8, window.width - width - 8))
    : Math.max(8, window.width - width - 24);
  const top = anchor ? Math.max(8, Math.min(anchor.top, window.height - height - 8)) : 80;
  return { left, top, width, height };
}
