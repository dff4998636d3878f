/** The files that a start needs, of this build only. */
const PRECACHE = "precache-";
const FILES = "static-assets";
const MOST_FILES = 200;
const KEEP_MS = 2_592_000_000;
const STORED_AT = "x-stored-at";

/** Fetches the files of this build. Those that an older build left are taken from it. */
export async function precache(version: string, files: string[]): Promise<void> {
  const cache = await caches.open(PRECACHE + version);
  await Promise.all(
    files.map(async (file) => {
      // The names of built files carry a hash of the content, so one that is here already is the same.
      const answer = (await caches.match(file)) ?? (await fetch(file));
      if (!answer.ok) throw new Error(`${file}: ${answer.status}`);
      await cache.put(file, answer);
    }),
  );
}

export async function removeOldPrecaches(version: string): Promise<void> {
  const old = (await caches.keys()).filter((name) => name.startsWith(PRECACHE) && name !== PRECACHE + version);
  await Promise.all(old.map((name) => caches.delete(name)));
}

const storedAt = (answer: Response) => Number(answer.headers.get(STORED_AT));

/** The file from the cache, or from the network. What has to be kept then is done in `later`, after the answer. */
export async function cacheFirst(request: Request, later: (work: Promise<void>) => void): Promise<Response> {
  const now = Date.now();
  const kept = await caches.match(request, { ignoreVary: true });
  // Files of the build carry no date: they leave with their build.
  if (kept && (!kept.headers.has(STORED_AT) || now - storedAt(kept) < KEEP_MS)) return kept;
  const answer = await fetch(request);
  // Answers of other sites cannot be read, so nobody could tell a failure from a picture.
  if (answer.status === 200 && answer.type === "basic") later(keep(request, answer.clone(), now));
  return answer;
}

async function keep(request: Request, answer: Response, now: number): Promise<void> {
  try {
    const cache = await caches.open(FILES);
    const headers = new Headers(answer.headers);
    headers.set(STORED_AT, String(now));
    await cache.put(request, new Response(answer.body, { status: answer.status, headers }));
    await prune(cache);
  } catch (error) {
    // A full disk costs the cache, not the file.
    console.warn("Arquivo não guardado em cache:", error);
  }
}

/** The cache lists its files in the order in which they were stored, so the oldest come first. */
async function prune(cache: Cache): Promise<void> {
  const files = await cache.keys();
  await Promise.all(files.slice(0, Math.max(0, files.length - MOST_FILES)).map((file) => cache.delete(file)));
}
