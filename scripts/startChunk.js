// Two files for the first page. Left alone, the bundler makes a file of each part that several screens share, and a
// visitor with an empty cache waits for fifty of them, or for parts of other screens, before he can sign in.

/**
 * Vite plugin: gathers what the entry imports, and the parts of one page with all that they import. The entry keeps
 * its own file, since it waits for the page, which must not wait for it.
 */
export function startChunk({ entry, parts }) {
  const members = new Set();
  const isPackage = (id) => id.includes("/node_modules/");
  const groups = [
    // Changes rarely, so that browsers keep it from one version to the next.
    { name: "base", test: (id) => members.has(id) && isPackage(id), priority: 10 },
    { name: "start", test: (id) => members.has(id) && !isPackage(id), priority: 10 },
  ];
  return {
    name: "start-chunk",
    apply: "build",
    config: () => ({ build: { rolldownOptions: { output: { codeSplitting: { groups } } } } }),
    buildEnd(error) {
      if (error) return;
      const find = (path) => [...this.getModuleIds()].find((id) => id.endsWith(path));
      const imports = (id) => this.getModuleInfo(id)?.importedIds ?? [];
      members.clear();
      for (const id of [...parts.map(find), ...imports(find(entry))]) members.add(id);
      for (const id of members) for (const imported of imports(id)) members.add(imported);
    },
  };
}
