/** Proposes a daily report from notes of the crew, which the user checks before it is saved. */
import { RdoDraftService } from "#schema/rdo/draft_pb.js";
import type { RdoEquipeJson, SituacaoServicoJson } from "#schema/rdo/rdo_pb.js";
import { startOf } from "../../../src/core/money/days.ts";
import { invalid } from "../../core/errors.ts";
import { newId } from "../../core/records.ts";
import { rule } from "../../core/rules.ts";
import { askAi, defineAi } from "../ai/shared/askAi.ts";
import { knownPerson, seesPeople, textOfDocument } from "../ai/shared/documents.ts";
import { tidyText } from "../ai/shared/words.ts";

/**
 * Empty values show the form of the answer; the single crew row stands for a list of any length.
 */
const shape = {
  dataExecucao: "",
  situacao: "",
  servicoRealizado: "",
  impedimentos: "",
  equipe: [{ nome: "", funcao: "", entrada: "", saida: "", intervaloMinutos: 0, observacao: "" }],
};

/**
 * Reads a line such as "João Silva (pedreiro): das 7h às 17h30" as name, role, 7, no minutes, 17
 * and 30. The name must begin with a capital letter, and role and minutes may be missing.
 */
const CREW =
  /^\s*(\p{Lu}[\p{L}' ]+?)(?:\s*\(([^)]+)\))?\s*[:,-]?\s*(?:das\s*)?(\d{1,2})[h:](\d{2})?\s*(?:às|as|a|até|-)\s*(\d{1,2})[h:](\d{2})?/u;
/**
 * Brings times to HH:MM, so "7" without minutes becomes "07:00". The rule below compares times as
 * text and relies on the two digits.
 */
const clock = (hour = "", minute = "") => `${hour.padStart(2, "0")}:${minute || "00"}`;

const draft = defineAi({
  id: "rdo.ler",
  title: "Relatórios diários por texto ou foto",
  type: "image_with_text",
  instruction:
    "Monte o relatório diário de serviço: o que foi feito, o que impediu o trabalho e a equipe com horários HH:MM. dataExecucao como AAAA-MM-DD, situacao EM_ANDAMENTO, PARCIAL, CONCLUIDO ou IMPEDIDO. O que não estiver no texto fica vazio.",
  shape,
  // Stands in for the model with plain text rules: crew lines become rows, and the other lines are
  // split into work done and obstacles.
  play: ({ texto: sent }: { texto: string }) => {
    const texto = tidyText(sent);
    if (!texto.trim()) throw invalid("O modelo de demonstração não lê fotos de relatórios. Cole o texto.");
    const lines = texto
      .split(/\r?\n/)
      .map((line) => line.trim())
      .filter(Boolean);
    const crew = lines.flatMap((line) => {
      // A line that does not match gives an empty list, so the name is undefined and the line adds
      // no row.
      const [, nome, funcao = "", from, fromMinute, to, toMinute] = CREW.exec(line) ?? [];
      return nome
        ? [
            {
              nome: nome.trim(),
              funcao,
              entrada: clock(from, fromMinute),
              saida: clock(to, toMinute),
              intervaloMinutos: 0,
              observacao: "",
            },
          ]
        : [];
    });
    // Takes the first date in the text and turns it round: 05/03/2026 becomes 2026-03-05.
    const [, day, month, year] = /\b(\d{2})\/(\d{2})\/(\d{4})\b/.exec(texto) ?? [];
    // Drops crew lines and lines with nothing but a date; a date within a sentence stays in the
    // text.
    const rest = lines.filter((line) => !CREW.test(line) && !/^\d{2}\/\d{2}\/\d{4}$/.test(line));
    // A line with one of these word parts is an obstacle, so "Faltou cimento" goes to impedimentos
    // and not to the work done.
    const stops = rest.filter((line) => /chuva|falt(ou|a)|parad|impedi|quebr/i.test(line));
    return {
      dataExecucao: day ? `${year}-${month}-${day}` : "",
      situacao: /conclu[íi]|termin/i.test(texto) ? "CONCLUIDO" : "EM_ANDAMENTO",
      servicoRealizado: rest.filter((line) => !stops.includes(line)).join("\n"),
      impedimentos: stops.join("\n"),
      equipe: crew,
    };
  },
});

const situations = new Set(["EM_ANDAMENTO", "PARCIAL", "CONCLUIDO", "IMPEDIDO"]);

/** Timestamp for a time of day; an end before the beginning is on the next day. */
const momentOf = (day: string, time: string, later = false): string | undefined => {
  // An empty or unreadable time gives no match and so no timestamp, as does an hour of 24 or more.
  const [, hour, minute] = /^(\d{1,2}):(\d{2})$/.exec(time) ?? [];
  // Adds minutes to the start of the day: "02:00" on the next day is (2 + 24) × 60 = 1560 minutes.
  return hour && Number(hour) < 24
    ? new Date(
        Date.parse(startOf(day)) + ((Number(hour) + (later ? 24 : 0)) * 60 + Number(minute)) * 60_000,
      ).toISOString()
    : undefined;
};

rule(
  RdoDraftService.method.leRelatorioIa,
  async ({ imagem, mimeType = "image/jpeg", aiIntegrationId, ...document }, context) => {
    const texto = textOfDocument(document);
    // One of the two is enough: a photo can come without text, and text without a photo.
    if (!texto.trim() && !imagem) throw invalid("Envie uma foto ou um arquivo, ou cole o texto.", "texto");
    const read = await askAi(
      context,
      draft,
      { texto },
      { integrationId: aiIntegrationId, ...(imagem && { image: { data: imagem, mimeType } }) },
    );
    // Only a date in the form YYYY-MM-DD is used. Otherwise today in São Paulo applies, where the
    // Swedish locale serves to write the date in that same form.
    const day = /^\d{4}-\d{2}-\d{2}$/.test(read.dataExecucao)
      ? read.dataExecucao
      : new Date().toLocaleDateString("sv-SE", { timeZone: "America/Sao_Paulo" });
    const unknown: string[] = [];
    const equipe = read.equipe
      .filter(({ nome }) => nome)
      .map(({ nome, funcao, entrada, saida, intervaloMinutos, observacao }): RdoEquipeJson => {
        const person = knownPerson(context, { nome, cpfCnpj: "", telefone: "", email: "" });
        // Names without a match are reported only to users who may see people. The row itself
        // stays in any case, with the name as read and an empty pessoaId.
        if (!person && seesPeople(context)) unknown.push(nome);
        // Text order equals time order for HH:MM: from "22:00" to "02:00" ends on the next day. A
        // missing end does not count as earlier.
        const isNextDay = Boolean(saida) && saida < entrada;
        // The break is rounded and kept between 0 and 1440 minutes, the length of a day, so -5
        // becomes 0.
        return {
          id: newId(),
          pessoaId: person?.id ?? "",
          pessoaNome: person?.name ?? nome,
          funcao,
          entrada: momentOf(day, entrada),
          saida: momentOf(day, saida, isNextDay),
          intervaloMinutos: Math.min(1440, Math.max(0, Math.round(intervaloMinutos))),
          observacao,
        };
      });
    // A situation outside the known set is left out, so that no invalid enum value is built from
    // the model's words.
    const situacaoServico = situations.has(read.situacao)
      ? (`SITUACAO_SERVICO_${read.situacao}` as SituacaoServicoJson)
      : undefined;
    // Returns only a proposal and stores nothing. The text is kept with it as the transcript, cut
    // at 50,000 characters.
    return {
      relatorio: {
        dataExecucao: startOf(day),
        situacaoServico,
        servicoRealizado: read.servicoRealizado,
        impedimentos: read.impedimentos,
        equipe,
        transcricao: texto.slice(0, 50_000),
      },
      avisos: unknown.length ? [`Sem cadastro: ${unknown.join(", ")}.`] : [],
    };
  },
);
