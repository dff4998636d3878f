/** External data sources. This server can reach only a simulated one: the figures of a chain of shops, as an address with JSON and as a database. */
import { execFile } from "node:child_process";
import { fileURLToPath } from "node:url";
import type { DataSourceJson } from "#schema/datasource/datasource_pb.js";
import type { Context } from "../../../core/context.ts";
import { defineCounterpart, NoAnswer } from "../../../core/counterparts.ts";
import { Refusal } from "../../../core/errors.ts";
import { newId } from "../../../core/records.ts";
import type { Question } from "../outsideQuery.ts";

/**
 * Both addresses below are built from this host, and the check in the counterpart compares with
 * it, so a change here moves all three together.
 */
const HOST = "dados.rede.example";
export const PLAYED_REST = `https://${HOST}/resultados`;
export const PLAYED_DATABASE = `postgres://leitura:teste@${HOST}/rede`;
export const PLAYED_TOKEN = "Bearer teste";

/**
 * The position in this list gives each shop its id, and results() works the number of orders out
 * from the id, so reordering the shops changes their figures. Number() is needed because the mixed
 * pairs are typed as text or number.
 */
const lojas = [
  ["Ouro Preto", 61_400],
  ["Mariana", 48_250],
  ["Nova Lima", 73_900],
  ["Itabirito", 39_180],
].map(([cidade, base], index) => ({ id: index + 1, cidade, base: Number(base) }));

/** Figures of the last twelve months, including the current one. */
function results() {
  const now = new Date();
  return [...Array(12).keys()].flatMap((back) => {
    // Date.UTC accepts months below zero: in February, back = 3 gives month -2, which is November
    // of the year before. Day 1 avoids spilling into another month, as the 31st would in a shorter
    // one.
    const mes = new Date(Date.UTC(now.getFullYear(), now.getMonth() - back, 1)).toISOString().slice(0, 7);
    return lojas.map(({ id, cidade, base }) => {
      // Nothing is random, so a shop has the same figures for a month at each call, within 420 to
      // 679 orders. Shop 1 in March: 137 + 159 = 296, the remainder by 260 is 36, so 456 orders.
      const pedidos = 420 + ((id * 137 + Number(mes.slice(5)) * 53) % 260);
      // Counts in cents and divides last, so the amount has at most two decimals: 61,400 × 100 +
      // 456 × 3127 = 7,565,912 cents, or 75,659.12.
      return { mes, loja: cidade, pedidos, faturamento: Math.round(base * 100 + pedidos * 3127) / 100 };
    });
  });
}

const network = defineCounterpart({
  name: "dados",
  title: "Fontes de dados de relatórios",
  timeoutSeconds: 10,
  refusals: {
    ACESSO: "O acesso foi recusado. Confira o usuário e a senha, ou a chave.",
    ENDERECO: "Este servidor de demonstração não se conecta a este endereço.",
  },
  decide: ({ type, rest, database }: DataSourceJson) => {
    // URL.parse gives null for an empty or malformed address instead of throwing, so such a source
    // is refused below as an unknown address.
    const url = URL.parse((type === "DATA_SOURCE_TYPE_REST" ? rest?.url : database?.connectionString) ?? "");
    if (url?.hostname !== HOST) return { refused: "ENDERECO" as const };
    // An address needs the token as the whole value of a header, whatever the header's name. For a
    // database only the password counts, not the user or the path.
    const isKnown =
      type === "DATA_SOURCE_TYPE_REST"
        ? Object.values(rest?.headers ?? {}).includes(PLAYED_TOKEN)
        : url.password === "teste";
    return isKnown ? {} : { refused: "ACESSO" as const };
  },
});

const failed = (text: string) => new Refusal(502, "SOURCE_FAILED", text);

/** Tests a source; refuses with a message if it cannot be reached. */
export async function reach(context: Context, source: DataSourceJson): Promise<void> {
  try {
    const { refused } = await network.ask(context, newId(), source);
    if (refused) throw failed(refused.text);
  } catch (error) {
    // The refusal thrown above also lands here and passes unchanged. Only a missing answer is
    // turned into a message with the source's name.
    throw error instanceof NoAnswer
      ? failed(`A fonte de dados "${source.name}" não respondeu. Tente de novo em instantes.`)
      : error;
  }
}

/** Largest number of records for a query. */
export const MOST_RECORDS = 10_000;
const MAX_QUERY = 20_000;

/** Removes texts, quoted names and comments from a query, which may contain any word; nothing if one of them is not closed. */
function bareQuery(query: string): string | undefined {
  let bare = "";
  for (let place = 0; place < query.length;) {
    const pair = query.slice(place, place + 2);
    // The opening mark decides what closes the part. A doubled quote needs no special case:
    // 'it''s' is read as two texts side by side, and both go.
    const end = pair[0] === "'" || pair[0] === '"' ? pair[0] : pair === "--" ? "\n" : pair === "/*" ? "*/" : undefined;
    if (!end) {
      bare += pair[0];
      place++;
      continue;
    }
    const close = query.indexOf(end, place + (end.length === 2 ? 2 : 1));
    // A line comment may run to the end of the query. An unclosed text, name or block comment
    // gives nothing, which isReading refuses.
    if (close < 0) return end === "\n" ? bare : undefined;
    bare += " ";
    place = close + end.length;
  }
  return bare;
}

/**
 * Needed because WITH can also introduce a statement that writes. Whole words count, so a column
 * "updated_at" passes, but an unquoted column "set" or the function replace() makes a SELECT fail.
 */
const writes =
  /\b(insert|update|delete|merge|drop|alter|create|truncate|grant|revoke|call|exec(ute)?|do|copy|into|replace|attach|pragma|set|lock|vacuum)\b/i;

/** Whether the query is a single statement that only reads. */
export function isReading(query: string): boolean {
  // One closing semicolon is allowed. Any other left after texts and comments are gone means a
  // second statement: "select 1;" passes, "select 1; select 2" does not.
  const bare = bareQuery(query)?.trim().replace(/;$/, "") ?? "";
  return /^(select|with)\b/i.test(bare) && !bare.includes(";") && !writes.test(bare);
}

const program = fileURLToPath(new URL("../outsideQuery.ts", import.meta.url));

/**
 * Runs the query in a separate Node process, which gets the question as JSON on its input and
 * answers with JSON on its output. A slow or greedy query can thus be ended without stopping the
 * server.
 */
const runQuery = (question: Question, seconds: number): Promise<object[]> =>
  new Promise((resolve, reject) => {
    // SIGKILL cannot be caught or delayed, so it also ends a process that is busy with a query.
    // Output beyond maxBuffer ends the process too, which is why one message below covers both
    // time and size.
    const options = { timeout: seconds * 1000, killSignal: "SIGKILL", maxBuffer: 50_000_000 } as const;
    const run = execFile(
      process.execPath,
      ["--disable-warning=ExperimentalWarning", "--max-old-space-size=256", program],
      options,
      (error, output) => {
        if (error)
          return reject(
            failed(
              run.killed
                ? "A consulta demorou demais ou trouxe dados demais. Deixe-a menor."
                : "A consulta não pôde ser feita.",
            ),
          );
        const answer = JSON.parse(output) as { records?: object[]; error?: string };
        if (answer.records) resolve(answer.records);
        else reject(failed(`O banco de dados recusou a consulta: ${answer.error}`));
      },
    );
    // If the process ends before it has read the question, writing fails with an error event that
    // would bring down the server without a listener. The callback above reports the failure
    // instead.
    run.stdin!.on("error", () => {}).end(JSON.stringify(question));
  });

/** Error in a query; empty if it is valid. */
export function faultOf({ type }: DataSourceJson, query: string): string {
  if (query.length > MAX_QUERY) return `A consulta passa do limite de ${MAX_QUERY.toLocaleString("pt-BR")} caracteres.`;
  return type === "DATA_SOURCE_TYPE_DATABASE" && !isReading(query)
    ? "A consulta só pode ler dados: use um único SELECT."
    : "";
}

export interface Wanted {
  /** For a database a SELECT with ":name" for each parameter; for an address the part after "?". */
  query: string;
  parameters?: Record<string, string>;
  limit: number;
}

/** Reads up to the wanted number of records. */
export async function readOutside(
  context: Context,
  source: DataSourceJson,
  { query, parameters = {}, limit }: Wanted,
): Promise<object[]> {
  // Query and active flag are checked before the source is contacted, so a faulty query costs no
  // waiting time.
  const fault = faultOf(source, query);
  if (fault) throw failed(fault);
  if (!source.active) throw failed(`A fonte de dados "${source.name}" está inativa.`);
  await reach(context, source);
  if (source.type === "DATA_SOURCE_TYPE_DATABASE") {
    // A timeout of 0 or none counts as 10 seconds; passed on as 0, it would switch the limit off.
    return runQuery(
      { tables: { resultados: results(), lojas }, query, parameters, limit },
      source.database?.connectionTimeout || 10,
    );
  }
  // Given parameters win over those of the query with the same name, and of a name repeated in the
  // query the last value stays.
  const asked = Object.entries({ ...Object.fromEntries(new URLSearchParams(query)), ...parameters });
  // Values are compared as text, so "456" matches the number 456. A name that a row does not have
  // excludes nothing, because the wanted value then stands in for the missing one.
  const answer: Record<string, unknown> = {
    resultados: results().filter((row) =>
      asked.every(([name, value]) => String((row as Record<string, unknown>)[name] ?? value) === value),
    ),
  };
  const field = source.rest?.responseField ?? "";
  // Follows a dotted path step by step; a missing step gives undefined instead of an error.
  // Without a field the whole answer is taken, which is an object and not a list, and is therefore
  // refused below.
  const found = field
    ? field.split(".").reduce<unknown>((value, name) => (value as Record<string, unknown> | undefined)?.[name], answer)
    : answer;
  if (!Array.isArray(found))
    throw failed(
      `A resposta de "${source.name}" não tem uma lista${field ? ` em "${field}"` : ""}. Confira o campo da resposta.`,
    );
  return (found as object[]).slice(0, limit);
}
