/** Notes whether all records were converted to the current schema; until then each is converted when it is read. */
import type { GetMigrationResponseJson } from "#schema/maintenance/maintenance_pb.js";
import { messages } from "./schema.ts";
import type { Store } from "./store.ts";
import { digest } from "./digest.ts";

const STATE = "gateway.Migration";

/**
 * Sorted by type name, so that the order in which types were registered doesn't change the digest.
 * Fields keep their order, so moving one does change it.
 */
const shape = [...messages]
  .sort(([a], [b]) => (a < b ? -1 : 1))
  .map(([name, { fields }]) => [
    name,
    fields.map((field) => [
      field.jsonName,
      field.fieldKind,
      field.scalar,
      field.message?.typeName,
      field.enum?.values.map((value) => value.name),
    ]),
  ]);
const schemaVersion = digest(JSON.stringify(shape));

/**
 * `version` stays out of the answer and only decides `executed`. Without a stored state it is
 * undefined, which gives false.
 */
export function migrationState(store: Store): GetMigrationResponseJson {
  const { version, ...state } = (store.get(STATE, "", "state")?.data ?? {}) as GetMigrationResponseJson & {
    version?: string;
  };
  return { ...state, executed: version === schemaVersion };
}

/**
 * There is one entry for the whole installation, so each call replaces the log of the one before.
 */
function keep(store: Store, texts: string[]): void {
  const at = new Date().toISOString();
  store.put(STATE, "", {
    id: "state",
    data: { version: schemaVersion, executedAt: at, log: texts.map((text) => ({ at, text })) },
  });
}

/** Data that was just made needs no renewing. */
export const startMigrated = (store: Store): void => keep(store, ["Instalação criada nesta versão."]);

export function migrate(store: Store): string {
  const renewed = [...store.renewAll()];
  const lines = renewed.map(
    ([kind, count]) => `${kind}: ${count} ${count === 1 ? "registro atualizado" : "registros atualizados"}`,
  );
  const summary = lines.length
    ? "Todos os registros estão na forma desta versão."
    : "Nenhum registro precisou de mudança.";
  // Noted only after `renewAll` has run to its end: if that throws, the old version stays and
  // `executed` remains false.
  keep(store, [...lines, summary]);
  return summary;
}
