/**
 * Data sources outside the system. This server keeps their settings and connects to none of them: it says so instead of
 * answering made-up records.
 */
import { DataSourceSchema, DataSourceService } from "#schema/datasource/datasource_pb.js";
import { rule } from "../../core/rules.ts";

const NOT_HERE = "Este servidor de demonstração não se conecta a fontes de dados externas.";

/** One statement that only reads. */
export function isReading(query: string): boolean {
  // Texts, quoted names and comments may hold any word.
  const bare = query.replace(/'(?:[^']|'')*'|"(?:[^"]|"")*"|--[^\n]*|\/\*[\s\S]*?\*\//g, " ").trim().replace(/;\s*$/, "");
  const writes = /\b(insert|update|delete|merge|drop|alter|create|truncate|grant|revoke|call|exec(ute)?|do|copy|into|replace|attach|pragma|set|lock|vacuum)\b/i;
  return /^(select|with)\b/i.test(bare) && !bare.includes(";") && !writes.test(bare);
}

rule(DataSourceService.method.testConnection, ({ id = "" }, context) => {
  context.records(DataSourceSchema).get(id);
  return { success: false, message: NOT_HERE };
});

rule(DataSourceService.method.executeQuery, ({ id = "", query = "" }, context) => {
  const { type } = context.records(DataSourceSchema).get(id);
  const error = type === "DATA_SOURCE_TYPE_DATABASE" && !isReading(query) ? "A consulta só pode ler dados: use um único SELECT." : NOT_HERE;
  return { success: false, error };
});
