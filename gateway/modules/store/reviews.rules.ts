/** Product reviews by customers, which are published after the staff has approved them. */
import { PedidoService } from "#schema/pedido/service_pb.js";
import { ProdutoSchema } from "#schema/produto/produto_pb.js";
import {
  ReviewSchema,
  ReviewService,
  type ReviewJson,
  type ReviewStatusJson,
  type ReviewSummaryJson,
} from "#schema/review/review_pb.js";
import { StoreService, type StoreReviewJson } from "#schema/ecommerce/store_pb.js";
import { ServicoSchema } from "#schema/servico/servico_pb.js";
import { isDeepStrictEqual } from "node:util";
import { isEmail } from "../../../src/core/format/text.ts";
import { round } from "../../../src/core/money/money.ts";
import { documentLabel } from "../../../src/modules/orders/shared/documentTypes.ts";
import { demandPace } from "../../core/access/attempts.ts";
import { makeLink, openLink } from "../../core/access/links.ts";
import type { Context } from "../../core/context.ts";
import { invalid, notFound, Refusal } from "../../core/errors.ts";
import { defineEvent, notify } from "../../core/notifications.ts";
import { sendMail, shortGreeting } from "../../core/outbox.ts";
import { pick } from "../../core/pick.ts";
import { changed } from "../../core/registers.ts";
import { rule } from "../../core/rules.ts";
import { changeOrder, orders, readOrder, withEvent } from "../orders/shared/orders.ts";
import { addressNow } from "../people/shared/contacts.ts";
import { returnedOf } from "../stock/shared/whereabouts.ts";
import { storeOfOrder } from "./checkout.ts";
import { storeRule } from "./store.rules.ts";

const reviews = (context: Context) => context.records(ReviewSchema);
const APPROVED = { status: "REVIEW_STATUS_APPROVED" } as const;

// --- The staff's side

const itemName = (context: Context, type = "", id = ""): string =>
  (type === "service"
    ? context.records(ServicoSchema).find(id)?.nome
    : context.records(ProdutoSchema).find(id)?.nome) ?? "";

function checked(
  context: Context,
  review: ReviewJson,
  targetName = itemName(context, review.targetType, review.targetId),
): ReviewJson {
  if (!(Number(review.rating) >= 1 && Number(review.rating) <= 5))
    throw invalid("Dê uma nota de 1 a 5.", "review.rating");
  if (!targetName) throw invalid("Escolha o produto ou serviço avaliado.", "review.targetId");
  return {
    ...review,
    rating: Math.round(Number(review.rating)),
    targetName,
    waiting: review.status === "REVIEW_STATUS_PENDING",
  };
}

rule(ReviewService.method.create, ({ review = {} }, context) => {
  const status =
    review.status && review.status !== "REVIEW_STATUS_UNSPECIFIED" ? review.status : "REVIEW_STATUS_PENDING";
  return {
    review: reviews(context).create(
      checked(context, changed(ReviewSchema, {}, { targetType: "product", ...review, status })),
    ),
  };
});

/** The words and stars of a buyer, under his name. */
const bought = ["customerName", "customerEmail", "rating", "title", "comment", "images", "variant"] as const;

rule(ReviewService.method.update, ({ id, review = {}, updateMask }, context) => {
  const stored = reviews(context).get(id || review.id || "");
  const next = changed(ReviewSchema, stored, review, updateMask);
  if (stored.orderId && bought.some((member) => !isDeepStrictEqual(next[member], stored[member])))
    throw invalid(
      "Quem comprou escreveu esta avaliação, e só ele a muda. Você pode rejeitá-la, ou responder.",
      "review",
    );
  // Accept a deleted product if it was not changed.
  const isSameItem = next.targetId === stored.targetId && next.targetType === stored.targetType;
  return {
    review: reviews(context).update(stored.id!, checked(context, next, isSameItem ? stored.targetName : undefined)),
  };
});

function decide(context: Context, id: string, status: ReviewStatusJson): { review: ReviewJson } {
  const review = reviews(context).get(id);
  return {
    review: review.status === status ? review : reviews(context).update(id, { ...review, status, waiting: false }),
  };
}
rule(ReviewService.method.approveReview, ({ id = "" }, context) => decide(context, id, "REVIEW_STATUS_APPROVED"));
rule(ReviewService.method.rejectReview, ({ id = "" }, context) => decide(context, id, "REVIEW_STATUS_REJECTED"));

rule(ReviewService.method.replyToReview, ({ id = "", message = "" }, context) => {
  if (!message.trim()) throw invalid("Escreva a resposta.", "message");
  return {
    review: reviews(context).update(id, {
      ...reviews(context).get(id),
      reply: message.trim(),
      repliedAt: new Date().toISOString(),
    }),
  };
});

function summaryOf(context: Context, targetType: string, targetId: string): ReviewSummaryJson {
  const counts = [0, 0, 0, 0, 0, 0];
  for (const { rating = 0 } of reviews(context).iterate({ match: { targetId, targetType, ...APPROVED } }))
    counts[Number(rating)]++;
  const total = counts.reduce((sum, count) => sum + count, 0);
  const stars = counts.reduce((sum, count, rating) => sum + count * rating, 0);
  return {
    averageRating: total ? round(stars / total) : 0,
    totalReviews: total,
    rating_1Count: counts[1],
    rating_2Count: counts[2],
    rating_3Count: counts[3],
    rating_4Count: counts[4],
    rating_5Count: counts[5],
    satisfactionPercent: total ? Math.round(((counts[4] + counts[5]) / total) * 100) : 0,
  };
}
rule(ReviewService.method.getReviewSummary, ({ targetType = "product", targetId = "" }, context) => ({
  summary: summaryOf(context, targetType, targetId),
}));

// --- The visitors' side

const shown = (review: ReviewJson): StoreReviewJson =>
  pick(review, [
    "id",
    "avatar",
    "customerName",
    "rating",
    "createdAt",
    "variant",
    "title",
    "comment",
    "images",
    "likes",
    "dislikes",
    "reply",
    "verified",
  ]);

storeRule(StoreService.method.reviews, ({ targetId = "", targetType = "product", page, pageSize }, { context }) => {
  const limit = Math.min(Number(pageSize) || 10, 50);
  const query = {
    match: { targetId, targetType, ...APPROVED },
    orderBy: [{ fieldName: "createdAt", direction: "DESC" as const }],
  };
  const found = reviews(context).list({ ...query, limit, page: Math.max(1, Number(page) || 1) });
  return {
    reviews: found.map(shown),
    hasMore:
      found.length === limit && reviews(context).count({ match: query.match }) > limit * Math.max(1, Number(page) || 1),
  };
});

storeRule(StoreService.method.reviewSummary, ({ targetId = "", targetType = "product" }, { context }) =>
  summaryOf(context, targetType, targetId),
);

const written = defineEvent({
  key: "vendas.avaliacao.nova",
  name: "Avaliação de um produto",
  description: "Um cliente avaliou um item da loja virtual",
  group: "vendas",
  permission: "vendas.avaliacao.consulta",
  hasGroups: true,
});
const PURPOSE = "review";

interface Bought extends Record<string, string> {
  orderId: string;
  email: string;
}

/** Id of the order in which the item was bought. With an expired link, or for another item, it becomes an ordinary review. */
function boughtIn(context: Context, token: string, targetId: string): string {
  try {
    const bought = token ? openLink<Bought>(context.store, PURPOSE, token) : undefined;
    const {
      id = "",
      situacao,
      produtos = [],
      servicos = [],
    } = (bought?.context.orgId === context.orgId && orders(context).find(bought.data.orderId)) || {};
    const isIn =
      produtos.some(({ produtoId }) => produtoId === targetId) ||
      servicos.some(({ servicoId }) => servicoId === targetId);
    return isIn && situacao !== "CANCELADO" ? id : "";
  } catch (failure) {
    if (failure instanceof Refusal) return "";
    throw failure;
  }
}

storeRule(
  StoreService.method.writeReview,
  (
    {
      targetId = "",
      targetType = "product",
      rating,
      customerName = "",
      customerEmail = "",
      title = "",
      comment = "",
      reviewToken = "",
    },
    { context },
  ) => {
    if (!(Number(rating) >= 1 && Number(rating) <= 5)) throw invalid("Selecione uma nota de 1 a 5 estrelas.", "rating");
    if (!customerName.trim()) throw invalid("Informe seu nome.", "customerName");
    if (!comment.trim()) throw invalid("Escreva um comentário.", "comment");
    if (customerEmail.trim() && !isEmail(customerEmail.trim()))
      throw invalid("Informe um e-mail válido.", "customerEmail");
    const orderId = boughtIn(context, reviewToken, targetId);
    if (orderId && reviews(context).exists({ match: { orderId, targetId } }))
      throw new Refusal(409, "JA_AVALIADO", "Você já avaliou este item. Obrigado!");
    // Limit only reviews without a purchase.
    if (!orderId)
      demandPace(`reviews ${context.orgId} ${context.caller.ip}`, 5, {
        minutes: 10,
        text: "Recebemos várias avaliações suas em pouco tempo. Espere alguns minutos e envie de novo: o seu texto continua aqui.",
      });
    const review = reviews(context).create(
      checked(context, {
        targetId,
        targetType,
        rating: Number(rating),
        customerName: customerName.trim(),
        customerEmail: customerEmail.trim(),
        title: title.trim(),
        comment: comment.trim(),
        status: "REVIEW_STATUS_PENDING",
        orderId,
        verified: Boolean(orderId),
        createdAt: new Date().toISOString(),
      }),
    );
    notify(context, {
      event: written,
      title: `${review.customerName} avaliou ${review.targetName}`,
      body: `${"★".repeat(review.rating!)} ${review.comment}`.slice(0, 200),
      actionUrl: "/avaliacoes",
    });
    return { published: false };
  },
);

const VOTE = "gateway.ReviewVote";

/** Each browser has one vote, which it can change. */
storeRule(StoreService.method.voteReview, ({ id = "", like = false, deviceId = "" }, { context }) => {
  if (!deviceId) throw invalid("Não foi possível registrar o seu voto neste navegador.", "deviceId");
  return context.transaction(() => {
    const review = reviews(context).find(id);
    if (review?.status !== "REVIEW_STATUS_APPROVED") throw notFound("Esta avaliação não existe mais.");
    const key = `${id} ${deviceId}`;
    const before = context.store.get(VOTE, context.orgId, key)?.data.like as boolean | undefined;
    const count = (value: unknown, was: boolean, is: boolean) =>
      Math.max(0, Number(value ?? 0) + Number(is) - Number(was));
    const [likes, dislikes] = [
      count(review.likes, before === true, like),
      count(review.dislikes, before === false, !like),
    ];
    if (before === like) return { likes: review.likes, dislikes: review.dislikes };
    // Rate limit by network address, since browsers choose their own ids.
    if (before === undefined)
      demandPace(`votes ${context.orgId} ${context.caller.ip}`, 10, {
        minutes: 10,
        text: "Recebemos vários votos seus em pouco tempo. Espere alguns minutos e vote de novo.",
      });
    context.store.put(VOTE, context.orgId, { id: key, data: { like } });
    reviews(context).update(id, { ...review, likes, dislikes }, { version: false });
    return { likes, dislikes };
  });
});

// --- Requests for reviews

const MOST_MAILS = 10;
/** The address at which the buyer was asked about an item, by order and item. */
const ASKED = "gateway.ReviewAsked";

rule(PedidoService.method.sendReviewEmail, ({ id = "" }, context) => {
  const order = readOrder(context, id, "altera");
  const { nome = "" } = order.pessoa ?? {};
  const email = addressNow(context, order.pessoa?.id, "email", order.pessoa?.email);
  if (!email) throw invalid(`${documentLabel(order)} não tem o e-mail do cliente.`, "id");
  if (order.situacao !== "FECHADO") throw invalid(`${documentLabel(order)} ainda não foi concluído.`);
  const store = storeOfOrder(context, order);
  if (!store?.enabled)
    throw invalid(`${documentLabel(order)} não veio de uma loja virtual em que o cliente possa avaliar.`);
  const returned = returnedOf(context, order);
  const kept = (order.produtos ?? []).filter((line) => Number(line.quantidade) > returned(line.id!));
  const items = [
    ...kept.map((line) => ({ id: line.produtoId!, nome: line.nome, kind: "produto" })),
    ...(order.servicos ?? []).map((line) => ({ id: line.servicoId!, nome: line.servicoNome, kind: "servico" })),
  ];
  if (!items.length) throw invalid(`O cliente devolveu tudo o que comprou em ${documentLabel(order)}.`);
  const keyOf = (itemId: string) => `${id} ${itemId}`;
  const isNews = (itemId: string) =>
    context.store.get(ASKED, context.orgId, keyOf(itemId))?.data.to !== email &&
    !reviews(context).exists({ match: { orderId: id, targetId: itemId } });
  const distinct = items
    .filter((item, index) => item.id && items.findIndex((other) => other.id === item.id) === index)
    .filter((item) => isNews(item.id))
    .slice(0, MOST_MAILS);
  if (!distinct.length)
    throw new Refusal(409, "JA_PEDIDA", `${nome || "O cliente"} já recebeu este pedido de avaliação, ou já avaliou.`);
  const token = makeLink(context, PURPOSE, { orderId: id, email } satisfies Bought, { days: 60, same: id, to: email });
  for (const item of distinct) {
    const text = `${shortGreeting(nome)}! Você comprou ${item.nome}. Conte para outras pessoas o que achou: leva um minuto.`;
    sendMail(context, {
      to: email,
      subject: `O que achou de ${item.nome}?`,
      text,
      action: { text: "Avaliar", path: `/loja/${store.storeSlug}/${item.kind}/${item.id}?avaliar=${token}` },
    });
    context.store.put(ASKED, context.orgId, { id: keyOf(item.id), data: { to: email } });
  }
  changeOrder(context, id, (stored) =>
    withEvent(context, stored, "PEDIDO_EVENT_TYPE_SENT_TO_CUSTOMER", `Pedido de avaliação enviado para ${email}`, {
      canal: "email",
      destino: email,
    }),
  );
  return { sentCount: distinct.length };
});
