/** What a link in a conversation offers: its name, and its price if it is one of our own pages. */
import type { PedidoJson } from "#schema/pedido/pedido_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import { documentLabel, documentType } from "../../../../src/modules/orders/shared/documentTypes.ts";
import type { Context } from "../../../core/context.ts";
import { Refusal } from "../../../core/errors.ts";
import { openDocument } from "../../orders/shared/documentLinks.ts";
import { orders } from "../../orders/shared/orders.ts";
import { findCharge, keyIn } from "../../titles/shared/payLinks.ts";

export interface Offer {
  title: string;
  amount: number;
}

/** The order or quote behind a link; users who may not read it only see what kind of document it is. */
const documentOffer = (context: Context, order?: PedidoJson): Offer | undefined =>
  order && {
    title: documentLabel(order),
    amount: context.canKey(`${documentType(order.tipo).permission}.consulta`) ? Number(order.valorTotal ?? 0) : 0,
  };

function behindToken(context: Context, token: string): Offer | undefined {
  try {
    const { context: owner, data } = openDocument(context.store, token);
    return owner.orgId === context.orgId ? documentOffer(context, orders(context).find(data.id)) : undefined;
  } catch (failure) {
    // The link has expired.
    if (failure instanceof Refusal) return undefined;
    throw failure;
  }
}

/** The record behind a link of this company; undefined for links of others. */
function ownOffer(context: Context, link: string): Offer | undefined {
  const path = URL.parse(link)?.pathname ?? "";
  const [, token] = /^\/documento\/([^/]+)/.exec(path) ?? [];
  if (token) return behindToken(context, token);
  const [, orgId, orderId = ""] = /^\/(?:checkout|ja-paguei|recebimento)\/([^/]+)\/([^/]+)/.exec(path) ?? [];
  if (orgId === context.orgId) return documentOffer(context, orders(context).find(orderId));
  const [, productId = ""] = /\/produto\/([^/]+)/.exec(path) ?? [];
  const product = productId ? context.records(ProdutoSchema).find(productId) : undefined;
  if (product)
    return {
      title: product.nome ?? "",
      amount: Number(product.ecommerce?.promotionalPrice) || Number(product.valorUnitario ?? 0),
    };
  const charge = keyIn(link) ? findCharge(context.store, keyIn(link)) : undefined;
  return charge?.context.orgId === context.orgId
    ? { title: charge.title.descricao || "Cobrança", amount: Number(charge.title.valor ?? 0) }
    : undefined;
}

/** Whether a part of the path is a word, and not an id or a secret key. */
const isWord = (part: string): boolean =>
  /^(\d{1,4}|\d+(kg|g|ml|l|cm|mm|m|un)|\p{Lu}?\p{Ll}+|\p{Lu}+)$/u.test(part) && part.length <= 24;

function wordsIn(link: string): string {
  const last = URL.parse(link)?.pathname.split("/").filter(Boolean).at(-1) ?? "";
  let text = last;
  try {
    text = decodeURIComponent(last);
  } catch {
    // Keep text that is not valid percent-encoding.
  }
  const parts = text
    .replace(/\.\w{1,5}$/, "")
    .split(/[-_+\s]+/)
    .filter(Boolean);
  const isTitle = parts.every(isWord) && parts.some((part) => /[aeiouáéíóúâêôãõ]/i.test(part) && part.length > 2);
  const title = isTitle ? parts.join(" ") : "";
  return title && title[0]!.toUpperCase() + title.slice(1);
}

export const offerIn = (context: Context, link: string): Offer =>
  (link && ownOffer(context, link)) || { title: wordsIn(link), amount: 0 };
