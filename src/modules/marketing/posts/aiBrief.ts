/** What a post written by an AI is to be like, and how such briefs are told in short. */
import type { SocialNetworkJson } from "#schema/socialpost/socialpost_pb.js";

export interface AiBrief {
  agentId: string;
  agentName: string;
  postCount: number;
  areaOfOperation: string;
  objective: string;
  targetAudience: string;
  tone: string | null;
  platforms: SocialNetworkJson[];
  size: string | null;
  includeEmojis: boolean;
  includeHashtags: boolean;
  generateImage: boolean;
  imageStyle: string;
  hashtagsCount: number;
  keywords: string;
  language: string;
  callToAction: string;
  additionalInstructions: string;
  productOrService: string;
  intelligenceGoal: string;
  intelligenceScore: number;
  performanceLevel: string;
  scoreReasons: string[];
  recommendations: string[];
  scoreSummary: string;
  autoSchedule: boolean;
  scheduleStartDate: string | null;
  scheduleInterval: number;
}

export const newBrief = (): AiBrief => ({
  agentId: "",
  agentName: "",
  postCount: 1,
  areaOfOperation: "",
  objective: "",
  targetAudience: "",
  tone: "Profissional",
  platforms: [],
  size: "Medio",
  includeEmojis: true,
  includeHashtags: true,
  generateImage: false,
  imageStyle: "",
  hashtagsCount: 5,
  keywords: "",
  language: "pt-BR",
  callToAction: "",
  additionalInstructions: "",
  productOrService: "",
  intelligenceGoal: "engajamento",
  intelligenceScore: 0,
  performanceLevel: "",
  scoreReasons: [],
  recommendations: [],
  scoreSummary: "",
  autoSchedule: false,
  scheduleStartDate: null,
  scheduleInterval: 1,
});

export const tones = ["Descontraido", "Profissional", "Inspirador", "Humoristico"] as const;
export const sizes = ["Curto", "Medio", "Longo"] as const;

export interface Agent {
  id?: string;
  name?: string;
  segment?: string;
  targetAudience?: string;
  productsServices?: string;
  toneOfVoice?: string;
}

/** What the agent knows fills what is still empty. */
export function withAgent(brief: AiBrief, agent?: Agent | null): AiBrief {
  if (!agent) return { ...brief, agentId: "", agentName: "" };
  const or = (typed: string, known = "") => (!typed && known.trim() ? known : typed);
  const tone = !brief.tone && tones.some((one) => one === agent.toneOfVoice) ? agent.toneOfVoice! : brief.tone;
  return {
    ...brief,
    tone,
    agentId: agent.id ?? "",
    agentName: agent.name ?? "",
    areaOfOperation: or(brief.areaOfOperation, agent.segment),
    targetAudience: or(brief.targetAudience, agent.targetAudience),
    productOrService: or(brief.productOrService, agent.productsServices),
  };
}

/** A choice that was cleared holds nothing at all. */
const textOf = (value?: string | null) => value?.trim() ?? "";

function shortened(text?: string | null): string {
  const [sentence = ""] = textOf(text).toLowerCase().split(/[.;]/, 1);
  const [part = ""] = sentence.split(",", 1);
  const short = part.trim().replace(/\s+/g, " ");
  return short.length > 36
    ? short
        .slice(0, 36)
        .replace(/\s+\S*$/, "")
        .trim()
    : short;
}

/** The post's internal tags that tell which brief it came from. */
export function buildTagsFromAiForm({ objective, areaOfOperation, tone, size, platforms }: AiBrief): string[] {
  const networks = platforms
    .map((network) => network.replace("SOCIAL_NETWORK_", "").toLowerCase())
    .filter((name) => name !== "unspecified");
  const tags = [
    shortened(objective),
    shortened(areaOfOperation),
    textOf(tone).toLowerCase(),
    size ? `tamanho:${size.toLowerCase()}` : "",
    ...networks,
  ];
  return [...new Set(tags.filter(Boolean))];
}

export function generationSummaryLabel({
  objective,
  areaOfOperation,
  productOrService,
  tone,
  postCount,
}: AiBrief): string {
  const [aim, area, product, voice] = [objective, areaOfOperation, productOrService, tone].map(textOf);
  const parts = [aim, area || product].filter(Boolean);
  const isBatch = postCount > 1;
  const most = isBatch ? 58 : 72;
  let label = parts.length ? parts.join(" · ") : voice || "Geração com IA";
  if (label.length > most) label = `${label.slice(0, most - 1)}…`;
  if (isBatch) label += ` · Lote (${postCount} posts)`;
  return label.length > 88 ? `${label.slice(0, 85)}…` : label;
}

export const imageStyles = [
  { id: "style-auto", text: "Automático (IA escolhe)", styleValue: "" },
  { id: "style-realista", text: "Realista", styleValue: "Realista" },
  { id: "style-ilust", text: "Ilustração digital", styleValue: "Ilustração digital" },
  { id: "style-min", text: "Minimalista", styleValue: "Minimalista" },
  { id: "style-3d", text: "3D", styleValue: "3D" },
  { id: "style-aqua", text: "Aquarela", styleValue: "Aquarela" },
  { id: "style-cartoon", text: "Cartoon", styleValue: "Cartoon" },
] as const;

/** What can be chosen for pictures; the choices carry a mark. */
export function aiMenu(withText: boolean, style: string) {
  const marked = (isChosen: boolean, text: string) => (isChosen ? `✓ ${text}` : text);
  return [
    { id: "text-none", text: marked(!withText, "Sem texto na imagem"), textMode: false },
    { id: "text-with", text: marked(withText, "Com texto na imagem"), textMode: true },
    { id: "sep-style", text: "── Estilo ──", disabled: true },
    ...imageStyles.map(({ id, text, styleValue }) => ({ id, text: marked(style === styleValue, text), styleValue })),
  ];
}
