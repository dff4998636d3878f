/** Functions of an AI for legal texts. They are proposals, which users check. */
import type { LegalBlockJson } from "#schema/legaldocs/text_pb.js";
import { defineAi } from "../ai/shared/askAi.ts";

/**
 * Three shapes share these two fields: drafting, suggesting and importing. asBlocks reads the same
 * names, so renaming one here means changing it there and in every play that builds clauses.
 */
const clause = { titulo: "", texto: "" };
/**
 * Joined to the instructions for drafting and suggesting only. Importing goes without it, because
 * there no word of the text may change.
 */
const told =
  "Escreva em português jurídico claro, sem inventar dados das partes. Onde faltar um dado, use um marcador como {{pessoa.nome}} da lista recebida.";

/**
 * Here play builds an answer in the declared shape from the description alone; tipo and dados are
 * accepted but do not alter it. The name is what stands before the first period or line break, cut
 * to 80 characters: "Limpeza mensal. Inclui material" gives "Limpeza mensal".
 */
export const draftText = defineAi({
  id: "juridico.redigir",
  title: "Redação de contratos",
  instruction: `Redija um documento jurídico com as cláusulas usuais a partir da descrição. ${told}`,
  shape: { nome: "", clausulas: [clause] },
  play: ({ descricao }: { descricao: string; tipo: string; dados: string[] }) => ({
    nome: descricao.split(/[.\n]/)[0]!.slice(0, 80),
    clausulas: [
      { titulo: "DO OBJETO", texto: `{{empresa.nome}} presta a {{pessoa.nome}} o que segue: ${descricao.trim()}` },
      { titulo: "DO PRAZO", texto: "Este contrato vale por {{geral.prazo}}, a partir da assinatura." },
      {
        titulo: "DO PREÇO E DO PAGAMENTO",
        texto:
          "O valor e o vencimento são os do pedido ou contrato a que este documento se refere. O atraso gera multa de 2% e juros de 1% ao mês.",
      },
      { titulo: "DA RESCISÃO", texto: "Qualquer das partes pode rescindir este contrato com aviso de 30 dias." },
      { titulo: "DO FORO", texto: "Fica eleito o foro de {{geral.foro}}." },
    ],
  }),
});

/**
 * Both suggestText and reviewText read this list: palavra finds out whether a text already covers
 * the topic, and motivo is what the user reads if it does not. Keep the patterns without the g
 * flag, since test would then remember a position between calls and skip matches.
 */
const usual = [
  {
    titulo: "DA CONFIDENCIALIDADE",
    texto: "As partes guardam sigilo sobre o que souberem uma da outra por causa deste contrato.",
    palavra: /sigilo|confidenc/i,
    motivo: "O texto não trata de sigilo.",
  },
  {
    titulo: "DA PROTEÇÃO DE DADOS",
    texto: "Os dados pessoais são tratados conforme a Lei nº 13.709/2018 e só para cumprir este contrato.",
    palavra: /dados pessoais|lgpd|13\.709/i,
    motivo: "O texto não trata de dados pessoais.",
  },
  {
    titulo: "DA RESCISÃO",
    texto: "Qualquer das partes pode rescindir este contrato com aviso de 30 dias.",
    palavra: /rescis/i,
    motivo: "O texto não diz como o contrato termina.",
  },
  {
    titulo: "DO FORO",
    texto: "Fica eleito o foro de {{geral.foro}}.",
    palavra: /\bforo\b/i,
    motivo: "O texto não elege um foro.",
  },
];

export const suggestText = defineAi({
  id: "juridico.sugerir",
  title: "Sugestão de cláusulas",
  instruction: `Sugira cláusulas que faltam no texto, cada uma com o motivo. ${told}`,
  shape: { sugestoes: [{ motivo: "", ...clause }] },
  // A text that mentions "rescisão" and "foro" gets two suggestions, secrecy and personal data.
  // The clause's own text is renamed because texto is already the text under examination.
  play: ({ texto }: { texto: string; contexto: string }) => ({
    sugestoes: usual
      .filter(({ palavra }) => !palavra.test(texto))
      .map(({ titulo, texto: own, motivo }) => ({ motivo, titulo, texto: own })),
  }),
});

export const reviewText = defineAi({
  id: "juridico.revisar",
  title: "Revisão de contratos",
  instruction:
    "Revise o texto. Aponte riscos, lacunas e contradições, cada um com o id do bloco e a gravidade: INFO, WARNING ou RISK.",
  shape: { notas: [{ bloco: "", gravidade: "", texto: "" }] },
  // Each block yields one note at most, and a high fine wins over length. The pattern takes 20 to
  // 199 percent, so "multa de 10%" passes and "multa de 20%" is a RISK. Missing topics are sought
  // across all blocks together and pinned to the first block, or to an empty id when there are
  // none.
  play: ({ blocos }: { blocos: { id: string; texto: string }[] }) => ({
    notas: [
      ...blocos.flatMap(({ id, texto }) =>
        /multa de (?:[2-9]\d|1\d\d)\s*%/i.test(texto)
          ? [{ bloco: id, gravidade: "RISK", texto: "Multa alta: pode ser considerada abusiva." }]
          : texto.length > 900
            ? [{ bloco: id, gravidade: "INFO", texto: "Texto longo: dividir em parágrafos ajuda a leitura." }]
            : [],
      ),
      ...usual
        .filter(({ palavra }) => !blocos.some(({ texto }) => palavra.test(texto)))
        .map(({ motivo }) => ({ bloco: blocos[0]?.id ?? "", gravidade: "WARNING", texto: motivo })),
    ],
  }),
});

export const summarizeText = defineAi({
  id: "juridico.resumir",
  title: "Resumo de contratos",
  instruction: "Resuma o documento em poucas frases simples: partes, objeto, valor, prazo, obrigações e como termina.",
  shape: { resumo: "" },
  // Takes the first sentence of up to six clauses. The split needs a space after the period and
  // keeps the period, so "13.709" stays whole. Empty parts drop out before joining.
  play: ({ partes, clausulas }: { partes: string[]; clausulas: string[] }) => ({
    resumo: [
      partes.length ? `Entre ${partes.join(" e ")}.` : "",
      ...clausulas.slice(0, 6).map((text) => `${text.split(/(?<=\.)\s/)[0]}`),
    ]
      .filter(Boolean)
      .join(" "),
  }),
});

export const arrangeText = defineAi({
  id: "juridico.importar",
  title: "Importação de contratos",
  instruction: "Organize o texto em cláusulas, sem mudar, cortar ou acrescentar palavras.",
  shape: { clausulas: [clause] },
  // Only blank lines separate clauses; a single line break stays inside its clause. Titles remain
  // empty, as nothing here tells a heading from text.
  play: ({ texto }: { texto: string }) => ({
    clausulas: texto
      .split(/\n{2,}/)
      .filter((part) => part.trim())
      .map((part) => ({ titulo: "", texto: part.trim() })),
  }),
});

/**
 * Clauses with neither title nor text are dropped before id is called, so it runs once for each
 * block that is kept.
 */
export const asBlocks = (clauses: readonly { titulo: string; texto: string }[], id: () => string): LegalBlockJson[] =>
  clauses
    .filter(({ titulo, texto }) => titulo || texto)
    .map(({ titulo, texto }) => ({
      id: id(),
      type: "BLOCK_TYPE_CLAUSE",
      title: titulo,
      text: texto,
      children: [],
      rows: [],
    }));
