/**
 * Queries the simulated external database in a separate process, so that a query without end can be killed. Tables and query come by standard
 * input, the records go to standard output.
 */
import { DatabaseSync } from "node:sqlite";
import { text } from "node:stream/consumers";

export interface Question {
  tables: Record<string, Record<string, string | number>[]>;
  query: string;
  parameters: Record<string, string>;
  limit: number;
}

const { tables, query, parameters, limit } = JSON.parse(await text(process.stdin)) as Question;
const database = new DatabaseSync(":memory:", { limits: { length: 1_000_000 } });
for (const [table, rows] of Object.entries(tables)) {
  const names = Object.keys(rows[0]);
  database.exec(`CREATE TABLE ${table} (${names.join(", ")})`);
  const insert = database.prepare(`INSERT INTO ${table} VALUES (${names.map(() => "?").join(", ")})`);
  for (const row of rows) insert.run(...names.map((name) => row[name]));
}
database.exec("PRAGMA query_only = 1");

try {
  const statement = database.prepare(query);
  statement.setAllowUnknownNamedParameters(true);
  const records: unknown[] = [];
  for (const record of statement.iterate(parameters)) if (records.push(record) >= limit) break;
  process.stdout.write(JSON.stringify({ records }));
} catch (error) {
  process.stdout.write(JSON.stringify({ error: (error as Error).message }));
}
