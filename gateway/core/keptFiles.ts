/**
 * Files beside the records, such as uploads, the XML of notes and signed documents. They are stored, replaced and removed in
 * the transaction of their record: until a file is safely on the disk, the database holds a copy (write-ahead). So a power
 * cut loses no file, and a rollback leaves none behind.
 */
import {
  closeSync,
  existsSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { open } from "node:fs/promises";
import { randomUUID } from "node:crypto";
import { dirname, join } from "node:path";
import { everyMinute } from "./starting.ts";
import type { Store } from "./store.ts";

/** Files from this size on are written to the disk before their transaction begins, since the database takes them slowly. */
const LARGE = 1024 * 1024;
const DRAFTS = "drafts";
/** Milliseconds for which writes are collected, to be flushed together. */
const SHORTLY = 500;
const AT_ONCE = 8;

/** Whether the data are those of a test, which need no flushing. */
export const isThrowaway = (): boolean => Boolean(process.env.ORBIVA_THROWAWAY_DATA);

/** Files that are not on the disk for good yet: each with its content or its draft, or marked as deleted. */
export const filesTable =
  "CREATE TABLE IF NOT EXISTS files_underway (id INTEGER PRIMARY KEY AUTOINCREMENT, name TEXT NOT NULL UNIQUE, content BLOB, draft TEXT, gone INTEGER NOT NULL) STRICT;";

interface Underway {
  id: number;
  name: string;
  content: Uint8Array | null;
  draft: string | null;
  gone: number;
}

/** A large file that was written to the disk, but belongs to no record yet. */
export class Draft {
  readonly path: string;
  readonly size: number;

  constructor(path: string, size: number) {
    this.path = path;
    this.size = size;
  }

  /** Deletes the draft, unless it has become a file already. */
  discard(): void {
    rmSync(this.path, { force: true });
  }
}

function makeFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
}

/** Whether folders can be flushed; Windows does not need it. */
const takesFolders = process.platform !== "win32";

function flushNow(path: string): void {
  if (isThrowaway()) return;
  const file = openSync(path, "r+");
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

function flushFolderNow(folder: string): void {
  if (isThrowaway() || !takesFolders) return;
  const file = openSync(folder, "r");
  try {
    fsyncSync(file);
  } finally {
    closeSync(file);
  }
}

async function flush(path: string, flags: string): Promise<void> {
  const file = await open(path, flags);
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}

/** Writes a file atomically, such as a key; an existing one is kept. */
export function makeOnce(path: string, content: Uint8Array): void {
  const draft = `${path}.${randomUUID()}`;
  try {
    writeFileSync(draft, content, { mode: 0o600 });
    flushNow(draft);
    linkSync(draft, path);
    flushFolderNow(dirname(path));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
  } finally {
    rmSync(draft, { force: true });
  }
}

export class KeptFiles {
  private readonly store: Store;
  /** Files that are in their place, but not flushed yet. */
  private readonly laid = new Map<number, string>();
  private timer: NodeJS.Timeout | undefined;

  constructor(store: Store) {
    this.store = store;
  }

  private pathOf(name: string): string {
    if (!/^[\w-]+(\/[\w-][\w.-]*)+$/.test(name)) throw new Error(`No file can be called "${name}".`);
    return join(this.store.folder, name);
  }

  private underway(name: string): Underway | undefined {
    return this.store.run("SELECT * FROM files_underway WHERE name = ?").get(name) as Underway | undefined;
  }

  /** Writes a large file to the disk before the transaction, which would be slow otherwise. The caller discards the draft afterwards. */
  async prepare(content: Uint8Array): Promise<Uint8Array | Draft> {
    if (content.length <= LARGE) return content;
    const draft = this.newDraft(content);
    const file = await open(draft.path, "wx", 0o600);
    try {
      await file.writeFile(content);
      if (!isThrowaway()) await file.sync();
    } catch (error) {
      draft.discard();
      throw error;
    } finally {
      await file.close();
    }
    return draft;
  }

  private newDraft({ length }: Uint8Array): Draft {
    const folder = join(this.store.folder, DRAFTS);
    makeFolder(folder);
    return new Draft(join(folder, randomUUID()), length);
  }

  /** Stores a file in the running transaction; replaces one with the same name. */
  write(name: string, given: Uint8Array | string | Draft): void {
    this.pathOf(name);
    this.store.transaction(() => {
      let content = typeof given === "string" ? Buffer.from(given) : given;
      if (!(content instanceof Draft) && content.length > LARGE) {
        const draft = this.newDraft(content);
        this.store.otherwise(() => draft.discard());
        writeFileSync(draft.path, content, { mode: 0o600 });
        flushNow(draft.path);
        content = draft;
      }
      if (content instanceof Draft) flushFolderNow(dirname(content.path));
      const [bytes, draft] = content instanceof Draft ? [null, content.path] : [content, null];
      this.note(name, bytes, draft, false);
    });
  }

  remove(name: string): void {
    this.pathOf(name);
    this.store.transaction(() => this.note(name, null, null, true));
  }

  private note(name: string, content: Uint8Array | null, draft: string | null, gone: boolean): void {
    const former = this.store.run("SELECT * FROM files_underway WHERE name = ?").get(name);
    this.store
      .run("INSERT OR REPLACE INTO files_underway (name, content, draft, gone) VALUES (?, ?, ?, ?)")
      .run(name, content, draft && draft.slice(this.store.folder.length + 1), Number(gone));
    this.store.noteBack(() => {
      if (former) this.store.bringBack("files_underway", former);
      else this.store.run("DELETE FROM files_underway WHERE name = ?").run(name);
    });
    this.store.afterwards(() => this.lay(this.underway(name)));
  }

  /** Reads a file; nothing if there is none. */
  read(name: string): Buffer | undefined {
    const path = this.pathOf(name);
    const { content, draft, gone } = this.underway(name) ?? {};
    if (gone) return undefined;
    if (content) return Buffer.from(content);
    const place = [...(draft ? [join(this.store.folder, draft)] : []), path].find((place) => existsSync(place));
    return place ? readFileSync(place) : undefined;
  }

  /** The size of a file; 0 if it is missing or was emptied by a power cut. */
  size(name: string): number {
    const { content, draft, gone } = this.underway(name) ?? {};
    if (gone) return 0;
    if (content) return content.length;
    const places = [...(draft ? [join(this.store.folder, draft)] : []), this.pathOf(name)];
    return places.map((place) => statSync(place, { throwIfNoEntry: false })?.size ?? 0).find(Boolean) ?? 0;
  }

  /** Moves a stored file to its place. The database drops its copy once the file is flushed. */
  private lay(underway: Underway | undefined): void {
    if (!underway || this.laid.has(underway.id)) return;
    const { id, name, content, draft, gone } = underway;
    const path = this.pathOf(name);
    if (gone) rmSync(path, { force: true, recursive: true });
    else {
      makeFolder(dirname(path));
      const beside = draft ? join(this.store.folder, draft) : `${path}.new`;
      if (content) writeFileSync(beside, content, { mode: 0o600 });
      // A missing draft was moved to its place before a stop.
      if (content || existsSync(beside)) renameSync(beside, path);
    }
    if (isThrowaway()) return this.forget(id);
    this.laid.set(id, name);
    this.timer ??= setTimeout(() => void this.flush().catch((error: unknown) => console.error(error)), SHORTLY).unref();
  }

  private forget(id: number): void {
    this.store.run("DELETE FROM files_underway WHERE id = ?").run(id);
  }

  /** Flushes the files in their place to the disk, without holding up other calls. */
  async flush(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    const laid = [...this.laid];
    if (!laid.length) return;
    const folders = new Set<string>();
    const names = laid.values();
    const flushSome = async () => {
      for (const [, name] of names) {
        for (let folder = dirname(name); folder !== "."; folder = dirname(folder)) folders.add(folder);
        // The file may have been removed meanwhile.
        if (existsSync(this.pathOf(name))) await flush(this.pathOf(name), "r+");
      }
    };
    await Promise.all(Array.from({ length: AT_ONCE }, flushSome));
    if (takesFolders)
      for (const folder of [...folders, "."])
        if (existsSync(join(this.store.folder, folder))) await flush(join(this.store.folder, folder), "r");
    if (!this.store.isOpen) return;
    this.store.transaction(() => laid.forEach(([id]) => this.forget(id)));
    for (const [id] of laid) this.laid.delete(id);
  }

  /** Completes files that a stop or a full disk held up. At the start, drafts without a record are deleted. */
  settle({ isStart = false } = {}): void {
    let isDone = true;
    for (const { name } of this.store.run("SELECT name FROM files_underway ORDER BY id").all()) {
      try {
        this.lay(this.underway(String(name)));
      } catch (error) {
        isDone = false;
        console.error(error);
      }
    }
    if (isStart && isDone) rmSync(join(this.store.folder, DRAFTS), { recursive: true, force: true });
  }

  /** The names of the files in a folder, and of the folders in it. */
  namesIn(folder: string): string[] {
    const path = join(this.store.folder, folder);
    return existsSync(path) ? readdirSync(path).map((name) => `${folder}/${name}`) : [];
  }

  close(): void {
    clearTimeout(this.timer);
  }
}

everyMinute((store) => store.files.settle());
