/**
 * Data sources outside the system. This server keeps their settings and connects to none of them: it says so instead of
 * answering made-up records.
 */
import { DataSourceSchema, DataSourceService } from "#schema/datasource/datasource_pb.js";
import { invalid } from "../../core/errors.ts";
import { rule } from "../../core/rules.ts";

const NOT_HERE = "Este servidor de demonstração não se conecta a fontes de dados externas.";

const MAX_QUERY = 20_000;

/** The query without its texts, quoted names and comments, which may hold any word; nothing when one of them has no end. */
function bareQuery(query: string): string | undefined {
  let bare = "";
  for (let place = 0; place < query.length; ) {
    const pair = query.slice(place, place + 2);
    const end = pair[0] === "'" || pair[0] === '"' ? pair[0] : pair === "--" ? "\n" : pair === "/*" ? "*/" : undefined;
    if (!end) {
      bare += pair[0];
      place++;
      continue;
    }
    const close = query.indexOf(end, place + (end.length === 2 ? 2 : 1));
    if (close < 0) return end === "\n" ? bare : undefined;
    bare += " ";
    place = close + end.length;
  }
  return bare;
}

const writes = /\b(insert|update|delete|merge|drop|alter|create|truncate|grant|revoke|call|exec(ute)?|do|copy|into|replace|attach|pragma|set|lock|vacuum)\b/i;

/** One statement that only reads. */
export function isReading(query: string): boolean {
  const bare = bareQuery(query)?.trim().replace(/;$/, "") ?? "";
  return /^(select|with)\b/i.test(bare) && !bare.includes(";") && !writes.test(bare);
}

rule(DataSourceService.method.testConnection, ({ id = "" }, context) => {
  context.records(DataSourceSchema).get(id);
  return { success: false, message: NOT_HERE };
});

rule(DataSourceService.method.executeQuery, ({ id = "", query = "" }, context) => {
  const { type } = context.records(DataSourceSchema).get(id);
  if (query.length > MAX_QUERY) throw invalid(`A consulta passa do limite de ${MAX_QUERY.toLocaleString("pt-BR")} caracteres.`, "query");
  const error = type === "DATA_SOURCE_TYPE_DATABASE" && !isReading(query) ? "A consulta só pode ler dados: use um único SELECT." : NOT_HERE;
  return { success: false, error };
});
