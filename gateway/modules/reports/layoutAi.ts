/*
 * Defines the AI task that changes a print layout by an instruction and an example image, along
 * with a simple answer worked out in code. That answer keeps a given template or builds one from
 * the data, as an HTML page or as JSON blocks, and for blocks it also applies a few wishes it
 * finds in the instruction. Layouts and data meet through names in braces, which are the members
 * that membersOf reads from the data text. The same names let callers check that a proposed page
 * shows any data.
 */
import { defineAi } from "../ai/shared/askAi.ts";

/**
 * The data come as JSON text. An empty template asks for a new layout, and any tecnologia other
 * than "HTML" is treated as blocks.
 */
interface Wish {
  template: string;
  tecnologia: string;
  instrucao: string;
  dados: string;
}

interface Column {
  title: string;
  value: string;
}

/**
 * Turns a field name into a heading: "licensePlate" becomes "License Plate".
 */
const title = (name: string) =>
  name.replace(/([a-z])([A-Z])/g, "$1 $2").replace(/^./, (letter) => letter.toUpperCase());

/** Makes a simple layout from the data: texts and numbers first, then a table for each list. */
function firstLayout(data: Record<string, unknown>) {
  const content: object[] = [];
  for (const [name, value] of Object.entries(data)) {
    if (typeof value === "string" || typeof value === "number") content.push({ label: title(name), text: `{${name}}` });
    else if (Array.isArray(value) && value[0] && typeof value[0] === "object") {
      // The first record decides the columns, six at most. Nested values are left out, and so are
      // null cells, because typeof null is "object".
      const columns: Column[] = Object.entries(value[0] as object)
        .filter(([, cell]) => typeof cell !== "object")
        .slice(0, 6)
        .map(([cell]) => ({ title: title(cell), value: `{${cell}}` }));
      if (columns.length) content.push({ text: title(name), bold: true, space: 4 }, { table: { rows: name, columns } });
    }
  }
  // Keeps thirty blocks at most; a list takes up two, its heading and its table.
  return { page: { size: "A4" }, content: content.slice(0, 30) };
}

/** The layout as an HTML page. */
const pageOf = (data: Record<string, unknown>): string =>
  Object.entries(data)
    .map(([name, value]) => {
      if (typeof value === "string" || typeof value === "number") return `<p><b>${title(name)}:</b> {${name}}</p>`;
      // An empty list has no first record to take columns from, so it leaves no trace on the page.
      const [first] = Array.isArray(value) ? (value as unknown[]) : [];
      if (!first || typeof first !== "object") return "";
      const cells = Object.entries(first).flatMap(([cell, content]) => (typeof content === "object" ? [] : cell));
      const head = cells.slice(0, 6).map((cell) => `<th>${title(cell)}</th>`);
      const row = cells.slice(0, 6).map((cell) => `<td>{${cell}}</td>`);
      return `<table><thead><tr>${head.join("")}</tr></thead><tbody>{#${name}}<tr>${row.join("")}</tr>{/${name}}</tbody></table>`;
    })
    .join("");

/** The data by name; a plain list gets the name "data", which layouts use. */
function membersOf(text: string): Record<string, unknown> {
  // Empty text and a JSON null both give an object without members. Text that is not JSON throws.
  const data = JSON.parse(text || "{}") as unknown;
  return Array.isArray(data) ? { data } : ((data ?? {}) as Record<string, unknown>);
}

/** Whether a page uses any of its data. */
export function namesData(template: string, text: string): boolean {
  // Finds {name} and {#name}, also with something after the name, but not the closing {/name}.
  const named = new Set([...template.matchAll(/\{#?([\p{L}\d_]+)[^{}]*\}/gu)].map(([, name]) => name));
  const names = Object.keys(membersOf(text));
  // Data without members cannot be named, so such a page passes.
  return !names.length || names.some((name) => named.has(name));
}

/**
 * The first match wins, so an instruction that asks for both gets larger letters.
 */
const sizes: [RegExp, number][] = [
  [/letra(s)? (maior|grande)|aument/i, 2],
  [/letra(s)? (menor|pequena)|diminu/i, -2],
];

export const editLayout = defineAi({
  id: "relatorio.layout",
  title: "Layouts de relatórios",
  type: "image_with_text",
  seconds: 110,
  instruction:
    'Altere o layout de impressão conforme a instrução e a imagem de exemplo, usando somente campos que existem nos dados. Tecnologia BLOCKS: JSON com page, header, content e footer, de blocos text, columns, table (rows, columns com title e value "{campo}"), each, image, qrcode, barcode, line, card e chart. Tecnologia HTML: uma página completa sem scripts, em que {campo} mostra um valor e {#lista}…{/lista} repete o que está dentro para cada registro da lista, com os campos dele, como em {#data}<tr><td>{nome}</td></tr>{/data}. Em template, o layout inteiro como texto; em resumo, o que mudou.',
  shape: { template: "", resumo: "" },
  play: ({ template, tecnologia, instrucao, dados }: Wish) => {
    const data = membersOf(dados);
    if (tecnologia === "HTML") {
      return {
        template: template || `<!doctype html><html lang="pt-BR"><body>${pageOf(data)}</body></html>`,
        resumo: "Página simples com os campos dos dados.",
      };
    }
    const layout = template
      ? (JSON.parse(template) as {
          page?: { fontSize?: number; landscape?: boolean };
          header?: object[];
          content: object[];
        })
      : firstLayout(data);
    const done: string[] = template ? [] : ["Layout criado com os campos dos dados"];
    // A copy, so that the changes below leave the parsed layout alone.
    const page = { ...(layout.page as { fontSize?: number; landscape?: boolean } | undefined) };
    const [, step = 0] = sizes.find(([words]) => words.test(instrucao)) ?? [];
    if (step) {
      // Starts from 10 if the layout has no size and never goes below 6: 10 - 2 gives 8, but 7 - 2
      // gives 6.
      page.fontSize = Math.max(6, (page.fontSize ?? 10) + step);
      done.push(step > 0 ? "Letras maiores" : "Letras menores");
    }
    if (/paisagem|deitad/i.test(instrucao)) {
      page.landscape = true;
      done.push("Página deitada");
    }
    // Takes the first quoted text after one of these words, in straight or curly quotes: Título
    // "Vendas" gives Vendas.
    const [, text = ""] = /(?:t[íi]tulo|escreva|texto)[^"“]*["“]([^"”]+)["”]/i.exec(instrucao) ?? [];
    const content = text ? [{ text, bold: true, size: 16, align: "center" }, ...layout.content] : layout.content;
    if (text) done.push(`Título "${text}"`);
    // If no wish was recognised, the layout comes back with its content unchanged and the summary
    // says what can be asked for.
    return {
      template: JSON.stringify({ ...layout, page, content }, null, 2),
      resumo: done.length
        ? `${done.join("; ")}.`
        : "O modelo de demonstração muda o tamanho das letras, deita a página e põe um título entre aspas.",
    };
  },
});
