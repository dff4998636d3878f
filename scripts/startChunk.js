// Few files for the pages that everybody waits for. Left alone, the bundler makes a file of each part that several
// screens share, and a visitor with an empty cache waits for fifty of them, or for parts of other screens.

const MOST_SCREENS = 3;
/** What more pages than these need is there from the start, wherever else it belongs. */
const MOST_PAGES = 50;
const isPackage = (id) => id.includes("/node_modules/");

/**
 * Vite plugin: gathers what the entry imports, and the parts of one page with all that they import. The entry keeps
 * its own file, since it waits for the page, which must not wait for it. `next` are the parts of the page that
 * follows, and `around` what comes after that one; each have a file of their own. `daily` are screens that people open all
 * day: what exactly the same two of them need comes in one file, so that none brings parts of another, and what more of
 * them need with the page. What further pages need too stands apart: who plays a sound does not load the till for it.
 */
export function startChunk({ entry, parts, next, around, daily }) {
  const first = new Set();
  const second = new Set();
  const third = new Set();
  /** Module → the daily screens that need it, as a file name. */
  const shares = new Map();
  const groups = [
    // Changes rarely, so that browsers keep it from one version to the next.
    { name: "base", test: (id) => first.has(id) && isPackage(id), priority: 10 },
    { name: "start", test: (id) => first.has(id) && !isPackage(id), priority: 10 },
    { name: "app", test: (id) => second.has(id), priority: 5 },
    { name: "around", test: (id) => third.has(id), priority: 4 },
    {
      name: (id) => shares.get(id),
      debugName: "daily",
      test: (id) => shares.has(id),
      priority: 3,
      includeDependenciesRecursively: false,
    },
  ];
  return {
    name: "start-chunk",
    apply: "build",
    config: () => ({ build: { rolldownOptions: { output: { codeSplitting: { groups } } } } }),
    buildEnd(error) {
      if (error) return;
      const ids = [...this.getModuleIds()];
      const find = (path) => ids.filter((id) => id.endsWith(path));
      const known = new Map(ids.map((id) => [id, this.getModuleInfo(id)]));
      const imports = (id) => known.get(id)?.importedIds ?? [];
      const gather = (members, roots) => {
        members.clear();
        for (const id of roots) members.add(id);
        for (const id of members) for (const imported of imports(id)) members.add(imported);
      };
      gather(first, [...parts.flatMap(find), ...find(entry).flatMap(imports)]);
      gather(second, next.flatMap(find));
      gather(third, around.flatMap(find));
      shares.clear();
      const users = new Map();
      const screens = daily.flatMap(find);
      for (const [index, screen] of screens.entries()) {
        const members = new Set();
        gather(members, [screen]);
        for (const id of members) users.set(id, `${users.get(id) ?? ""}${index + 1}`);
      }
      /** Module → how many other parts that load by themselves need it. */
      const others = new Map();
      for (const page of new Set([...known.values()].flatMap((module) => module?.dynamicallyImportedIds ?? []))) {
        if (screens.includes(page)) continue;
        const members = new Set();
        gather(members, [page]);
        for (const id of members) others.set(id, (others.get(id) ?? 0) + 1);
      }
      for (const [id, places] of users) {
        const count = others.get(id) ?? 0;
        // Parts that many screens share, or that belong to the frame around the page, do not go into a screen's own file.
        if (places.length >= MOST_SCREENS || count > MOST_PAGES || third.has(id)) second.add(id);
        else shares.set(id, `daily${places}${count ? "shared" : ""}`);
      }
    },
  };
}
