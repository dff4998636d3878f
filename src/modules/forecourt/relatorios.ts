/** The closing of the nozzles and the tanks of a day, as pages to read and print. */
import type { ResumoBicoJson } from "#schema/abastecimento/abastecimento_pb.js";
import type { LmcJson } from "#schema/lmc/lmc_pb.js";
import type { TanqueJson } from "#schema/tanque/tanque_pb.js";
import { escapeHtml } from "@/core/format/html";
import { formataDinheiro, formataNumero, toNumber } from "@/core/format/numbers";

const litres = (value: unknown) => formataNumero(value, 3);
/**
 * Escaping happens here and in number; table inserts its rows as they are, so a value must pass
 * through one of the two first. Null gives an empty cell.
 */
const text = (value: unknown) => `<td>${escapeHtml(String(value ?? ""))}</td>`;
const number = (value: string) => `<td style="text-align: right">${escapeHtml(value)}</td>`;
/** The first columns are words, the others figures. */
const table = (heads: string[], rows: string[], words = 2) =>
  `<table><thead><tr>${heads.map((head, index) => `<th${index < words ? "" : ' style="text-align: right"'}>${head}</th>`).join("")}</tr></thead><tbody>${rows.map((cells) => `<tr>${cells}</tr>`).join("")}</tbody></table>`;

interface FuelTotal {
  produtoNome: string;
  litrosEncerrante: number;
  litrosVendidos: number;
  litrosAfericao: number;
  valorVendido: number;
}

/**
 * The members to add up, as literal names, so that the loop can index both the line and the total
 * with type checking.
 */
const summed = ["litrosEncerrante", "litrosVendidos", "litrosAfericao", "valorVendido"] as const;
/**
 * Rounds to thousandths, the precision shown for litres, which removes the drift of floating-point
 * sums.
 */
const exact = (value: number) => Math.round(value * 1000) / 1000;

export function totaisPorCombustivel(lines: readonly ResumoBicoJson[]): FuelTotal[] {
  const totals = new Map<string, FuelTotal>();
  for (const line of lines) {
    // Lines without a fuel name are gathered under one label, so their litres still appear in the
    // totals.
    const produtoNome = line.produtoNome || "SEM COMBUSTÍVEL";
    const total = totals.get(produtoNome) ?? {
      produtoNome,
      litrosEncerrante: 0,
      litrosVendidos: 0,
      litrosAfericao: 0,
      valorVendido: 0,
    };
    // Rounded after each addition, so the error cannot build up over many lines. A missing value
    // adds 0.
    for (const member of summed) total[member] = exact(total[member] + toNumber(line[member]));
    totals.set(produtoNome, total);
  }
  return [...totals.values()].sort((a, b) => a.produtoNome.localeCompare(b.produtoNome, "pt-BR"));
}

export function htmlFechamentoBicos(lines: readonly ResumoBicoJson[]): string {
  const fuels = totaisPorCombustivel(lines).map(
    (total) =>
      text(total.produtoNome) + number(litres(total.litrosVendidos)) + number(formataDinheiro(total.valorVendido)),
  );
  const nozzles = lines.map(
    (line) =>
      text(line.numBico) +
      text(line.produtoNome) +
      [line.encerranteInicial, line.encerranteFinal, line.litrosEncerrante, line.litrosVendidos, line.diferenca]
        .map((value) => number(litres(value)))
        .join(""),
  );
  return `<h3>Combustível vendido</h3>${table(["Combustível", "Litros", "Valor"], fuels, 1)}<h3>Encerrantes por bico</h3>${table(["Bico", "Combustível", "Inicial", "Final", "Litros", "Vendidos", "Diferença"], nozzles)}`;
}

/**
 * The lists may be left out and then count as empty; fechado false marks the page as a preview.
 */
export interface TanksOfTheDay {
  diaBr: string;
  fechado: boolean;
  tanques?: readonly TanqueJson[];
  folhas?: readonly LmcJson[];
  avisos?: readonly string[];
}

/**
 * A gain gets its plus here, a loss already has its minus from the number format, and zero has no
 * sign.
 */
const signed = (value: number) => `${value > 0 ? "+" : ""}${litres(value)}`;

export function htmlTanquesDoDia({ diaBr, fechado, tanques = [], folhas = [], avisos = [] }: TanksOfTheDay): string {
  // A tank without a last measurement gets an empty cell, since 0,000 would read as an empty tank.
  const tanks = tanques.map(
    ({ numero, produtoNome, capacidade, ultima }) =>
      text(numero) + text(produtoNome) + number(litres(capacidade)) + number(ultima ? litres(ultima.volume) : ""),
  );
  const sheets = folhas.map((sheet) => {
    // Two blanks, not none, so that the row keeps its seven cells under the seven headings.
    // Otherwise the difference is measured minus book stock, negative for a loss.
    const measured = sheet.semMedicao
      ? ["", ""]
      : [
          litres(sheet.estoqueFechamento),
          signed(exact(toNumber(sheet.estoqueFechamento) - toNumber(sheet.estoqueEscritural))),
        ];
    return (
      text(sheet.produtoNome) +
      [sheet.estoqueAbertura, sheet.totalRecebido, sheet.vendasDiaQtde, sheet.estoqueEscritural]
        .map((value) => number(litres(value)))
        .join("") +
      measured.map(number).join("")
    );
  });
  const warnings = avisos.length
    ? `<ul>${avisos.map((warning) => `<li>${escapeHtml(warning)}</li>`).join("")}</ul>`
    : "";
  return `<h3>Posição dos tanques</h3>${table(["Tanque", "Combustível", "Capacidade (L)", "Medido (L)"], tanks)}<h3>Conciliação do dia ${escapeHtml(diaBr)}${fechado ? "" : " (prévia)"}</h3>${table(["Combustível", "Abertura", "Recebido", "Vendido", "Escritural", "Medido", "Perda / sobra"], sheets, 1)}${warnings}`;
}
