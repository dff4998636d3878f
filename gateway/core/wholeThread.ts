/** Thread that reads a data file through, for `Store.demandWhole`; it answers "ok", or what is wrong. */
import { DatabaseSync } from "node:sqlite";
import { parentPort, workerData } from "node:worker_threads";

const db = new DatabaseSync(workerData as string, { readOnly: true });
// The indexes name these functions; the check calls none of them.
for (const name of ["fold", "search", "lines"]) db.function(name, { deterministic: true, varargs: true }, () => null);
const { quick_check: answer } = db.prepare("PRAGMA quick_check(1)").get()!;
db.close();
parentPort!.postMessage(answer);
