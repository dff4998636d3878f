import type { GenerateRequestJson } from "#schema/ai/text/text_pb.js";
import { withoutTags } from "../../../src/core/format/markup.ts";
import type { Voice } from "./shared/agents.ts";
import { defineAi } from "./shared/askAi.ts";
import { sentence, listOfWords } from "./shared/words.ts";

const openings: Record<string, string> = {
  amigavel: "Olá! Temos uma boa notícia para você: ",
  entusiasmado: "Chegou a hora! ",
  direto: "",
  profissional: "",
};

type Wish = Omit<GenerateRequestJson, "integrationId" | "agentId"> & { voice?: Voice };

/** Writes a text from the given hints only; the built-in model invents nothing. */
function compose({
  subject = "",
  hints = [],
  keywords = [],
  tone = "",
  length = "",
  format,
  instructions = "",
  voice,
}: Wish): string {
  const known = new Map(hints.map(({ label = "", value = "" }) => [label, withoutTags(value, " ").trim()]));
  const name = known.get("Produto") || subject.trim() || "Este item";
  const kind = known.get("Categoria");
  const maker = known.get("Fabricante");
  const unit = known.get("Unidade");
  const first = `${openings[tone] ?? ""}${sentence(`${name}${kind ? `, da linha ${kind.toLowerCase()}` : ""}${maker ? `, feito por ${maker}` : ""}`)}`;
  const told = known.get("Descrição existente") ?? known.get("Aplicação existente") ?? known.get("Descrição completa");
  const sentences = [
    first,
    told && length !== "curto" ? sentence(told.slice(0, 200)) : "",
    keywords.length ? `Ideal para quem procura ${listOfWords(keywords)}.` : "",
    unit && length !== "curto" ? `Vendido por ${unit.toLowerCase()}.` : "",
    instructions && length === "longo" ? sentence(instructions) : "",
    length === "curto"
      ? ""
      : voice?.companyName
        ? `Peça o seu: ${voice.companyName}.`
        : "Peça o seu com a nossa equipe.",
  ].filter(Boolean);
  return format === "html"
    ? sentences.map((one) => `<p>${one.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`)}</p>`).join("")
    : sentences.join(" ");
}

export const writeText = defineAi({
  id: "texto.gerar",
  title: "Textos de produtos, mensagens e posts",
  instruction:
    "Escreva o texto pedido para uma empresa brasileira, somente com os fatos dados, na voz de quem fala por ela (voice). Respeite assunto (subject), tom (tone), tamanho (length), finalidade (purpose), instruções e o limite de caracteres. Com format html, use apenas p, strong, em, ul, ol e li.",
  shape: { texto: "" },
  seconds: 55,
  play: (wish: Wish) => ({ texto: compose(wish) }),
});
