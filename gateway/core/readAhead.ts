import { closeSync, openSync, readSync } from "node:fs";

const PART = 1024 * 1024;

/**
 * Reads a data file from one end to the other, so that the system has it in memory. SQLite jumps from page to page when it checks one,
 * for which a disk needs several times as long, such as on the first start of the day. To be done before SQLite opens the file: closing
 * it here would end the locks that this process has on it.
 */
export function readAhead(path: string): void {
  const file = openSync(path, "r");
  const part = Buffer.allocUnsafe(PART);
  while (readSync(file, part));
  closeSync(file);
}
