/** Posts written and drawn by an AI. */
import {
  SocialPostService,
  type GeneratedPostJson,
  type GenerateRequestJson,
} from "#schema/socialpost/socialpost_pb.js";
import { getNetworkInfo } from "../../../src/modules/marketing/shared/networks.ts";
import type { Context } from "../../core/context.ts";
import { invalid } from "../../core/errors.ts";
import { type Color, shapes, writePng } from "../../core/samples/picture.ts";
import { rule } from "../../core/rules.ts";
import { voiceOf, type Voice } from "../ai/shared/agents.ts";
import { askAi, defineAi } from "../ai/shared/askAi.ts";

const service = SocialPostService.method;
/**
 * Upper bound for posts in one request, applied by the batch rule and again in write().
 */
const MOST = 10;

/**
 * What the writer gets of a request: account, agent and picture settings are left out, and the
 * agent is replaced by the voice it speaks with.
 */
type Brief = Omit<GenerateRequestJson, "integrationId" | "agentId" | "generateImage" | "imageStyle"> & {
  voice?: Voice;
};

const openings = [
  "Você já provou?",
  "Chegou novidade por aqui!",
  "Um convite para o seu dia:",
  "Da nossa equipe para você:",
  "Guarde esta ideia:",
];
/**
 * Takes off one final full stop, since the sentences in write() add their own: "Pão fresco."
 * becomes "Pão fresco".
 */
const plain = (text = "") => text.trim().replace(/\.$/, "");
/**
 * NFD splits accents from their letters, and the pattern then drops them with spaces and signs:
 * "Pão de queijo" becomes "paodequeijo".
 */
const tagOf = (text: string) =>
  text
    .normalize("NFD")
    .replace(/[^\p{L}\d]/gu, "")
    .toLowerCase();

/**
 * Composes posts from the brief alone and without chance, so the same brief gives the same posts.
 * The result has the shape that writePosts asks for.
 */
function write(brief: Brief): { posts: { content: string; hashtags: string[] }[] } {
  const {
    objective,
    productOrService,
    areaOfOperation,
    targetAudience,
    callToAction,
    includeEmojis,
    includeHashtags,
    hashtagsCount = 5,
    keywords = [],
    size,
    postCount = 1,
    voice,
  } = brief;
  // Uses || because plain() turns a blank field into an empty text, which must fall through to the
  // next field.
  const subject = plain(productOrService) || plain(areaOfOperation) || plain(objective) || "a nossa loja";
  // A postCount of 0 gives one post, 25 gives ten. The openings repeat after the fifth post.
  const posts = Array.from({ length: Math.min(Math.max(postCount, 1), MOST) }, (_, index) => {
    // Lines that don't apply are empty and filtered out. "Curto" drops the objective, only "Longo"
    // names the audience, and any other size has the objective alone.
    const lines = [
      `${openings[index % openings.length]} ${subject}.`,
      size !== "Curto" && objective ? `Objetivo de hoje: ${plain(objective).toLowerCase()}.` : "",
      size === "Longo" && targetAudience ? `Feito para ${plain(targetAudience).toLowerCase()}.` : "",
      callToAction
        ? `${plain(callToAction)}.`
        : voice?.companyName
          ? `Fale com ${voice.companyName}.`
          : "Fale com a gente.",
    ].filter(Boolean);
    // Keywords come first, so that they survive the cut to hashtagsCount. Short words of the
    // subject are skipped: "Queijo da serra" gives queijo and serra.
    const words = [...keywords, ...subject.split(" ").filter((word) => word.length > 3), areaOfOperation ?? ""]
      .map(tagOf)
      .filter(Boolean);
    // Duplicates are removed after tagOf(), so "Café" and "cafe" count as one tag.
    return {
      content: `${includeEmojis ? "✨ " : ""}${lines.join("\n\n")}`,
      hashtags: includeHashtags ? [...new Set(words)].slice(0, hashtagsCount) : [],
    };
  });
  return { posts };
}

const writePosts = defineAi({
  id: "social.posts",
  title: "Posts para redes sociais",
  instruction:
    "Escreva posts para as redes pedidas (platforms), no idioma pedido, com o objetivo, público, tom e tamanho do pedido, somente com os fatos dados, na voz de quem fala pela empresa (voice). Faça exatamente postCount posts diferentes entre si. Hashtags vão em hashtags, sem o sinal, e nunca dentro do texto. Use o que scoreReasons e recommendations ensinam.",
  shape: { posts: [{ content: "", hashtags: [""] }] },
  seconds: 110,
  play: write,
});

/**
 * The AI only chooses colours here; draw() makes the picture from them.
 */
const palette = defineAi({
  id: "social.imagem",
  title: "Imagens para redes sociais",
  instruction:
    "Para uma imagem abstrata que acompanhe a legenda no estilo pedido, escolha três cores que combinem, como #RRGGBB: fundo, luz e destaque.",
  shape: { cores: [""] },
  seconds: 55,
  play: ({ content }: { content: string; style: string; hashtags: string }) => {
    // Hashes the text, so a caption keeps its colours: "a" gives 7 * 31 + 97 = 314, and 314 % 4 =
    // 2 picks the third set.
    const seed = [...content].reduce((sum, letter) => (sum * 31 + letter.charCodeAt(0)) % 9973, 7);
    const sets = [
      ["#0f766e", "#ccfbf1", "#fbbf24"],
      ["#7c3aed", "#ede9fe", "#f472b6"],
      ["#b45309", "#fef3c7", "#7f1d1d"],
      ["#1e40af", "#dbeafe", "#10b981"],
    ];
    return { cores: sets[seed % sets.length]! };
  },
});

/**
 * "#0f766e" becomes [15, 118, 110]. A missing or malformed colour turns grey, so an answer with
 * fewer than three still gives a picture.
 */
const toColor = (text = ""): Color => {
  const parts = /^#([\da-f]{2})([\da-f]{2})([\da-f]{2})$/i.exec(text);
  return parts ? (parts.slice(1).map((part) => Number.parseInt(part, 16)) as unknown as Color) : [100, 116, 139];
};

async function draw(
  context: Context,
  content: string,
  style = "",
  hashtags = "",
  integrationId?: string,
): Promise<Pick<GeneratedPostJson, "imageBase64" | "imageMimeType">> {
  const { cores } = await askAi(context, palette, { content, style, hashtags }, { integrationId });
  const [back, light, accent] = [toColor(cores[0]), toColor(cores[1]), toColor(cores[2])];
  // Between 0 and 0.39, from the length of the text: 95 characters give 0.15. It varies the layout
  // between captions, yet not between two runs.
  const shift = (content.length % 40) / 100;
  const picture = writePng(
    shapes(
      light,
      back,
      [back, 0.25 + shift, 0.5, 0.22, 0.33],
      [accent, 0.3 + shift, 0.42, 0.12, 0.18],
      [light, 0.8 - shift, 0.75, 0.1, 0.15],
    ),
  );
  return { imageBase64: picture.toString("base64"), imageMimeType: "image/png" };
}

async function generate(
  context: Context,
  { integrationId, agentId, generateImage, imageStyle, ...brief }: GenerateRequestJson,
  count: number,
): Promise<GeneratedPostJson[]> {
  const { objective, productOrService, areaOfOperation } = brief;
  // One of the three is enough, but blanks don't count.
  if (![objective, productOrService, areaOfOperation].some((text) => text?.trim()))
    throw invalid("Conte à IA o objetivo, o produto ou o ramo da empresa.", "objective");
  const platforms = (brief.platforms ?? []).map((network) => getNetworkInfo(network).text);
  // postCount and platforms must follow the spread brief, which still carries the values as they
  // were requested.
  const { posts } = await askAi(
    context,
    writePosts,
    { ...brief, platforms: platforms as never, postCount: count, voice: voiceOf(context, agentId) },
    { integrationId },
  );
  const made: GeneratedPostJson[] = [];
  // The AI may return more posts than asked for, so the surplus is cut before pictures are drawn.
  // Pictures are made one after another, and one that fails ends the whole request.
  for (const { content, hashtags } of posts.slice(0, count))
    made.push({
      content,
      hashtags,
      ...(generateImage && (await draw(context, content, imageStyle, hashtags.join(", "), integrationId))),
    });
  return made;
}

// An answer without posts gives an empty result.
rule(service.generateAiPost, async (request, context) => (await generate(context, request, 1))[0] ?? {});
rule(service.generateBatchAiPosts, async (request, context) => ({
  posts: await generate(context, request, Math.min(Math.max(request.postCount ?? 1, 1), MOST)),
}));

rule(service.generateAiImage, ({ content = "", imageStyle, hashtags, integrationId }, context) => {
  if (!content.trim()) throw invalid("Escreva o conteúdo do post antes de gerar imagem.", "content");
  return draw(context, content, imageStyle, hashtags, integrationId);
});
