/** The build of the online store and of the chat on companies' sites: they share no file with the system, so that they stay small. */
import { fileURLToPath } from "node:url";
import vue from "@vitejs/plugin-vue";
import { defineConfig, type Plugin } from "vite";
import { icons } from "./scripts/icons.js";

/** The store's first page comes in two files: on a slow line, each of thirty small ones costs a journey of its own. */
function fewFiles(): Plugin {
  const shop = new Set<string>();
  /** What the chat uses too, now or later; it must not wait for the store's pages. */
  const chat = new Set<string>();
  const groups = [
    { name: "base", test: (id: string) => shop.has(id) && chat.has(id) },
    { name: "start", test: (id: string) => shop.has(id) && !chat.has(id) },
  ];
  return {
    name: "few-files",
    apply: "build",
    config: () => ({ build: { rolldownOptions: { output: { codeSplitting: { groups } } } } }),
    buildEnd(error) {
      if (error) return;
      const gather = (members: Set<string>, entry: string, withLater: boolean) => {
        members.clear();
        for (const id of this.getModuleIds()) if (id.endsWith(entry)) members.add(id);
        for (const id of members) {
          const { importedIds = [], dynamicallyImportedIds = [] } = this.getModuleInfo(id) ?? {};
          for (const next of [...importedIds, ...(withLater ? dynamicallyImportedIds : [])]) members.add(next);
        }
      };
      gather(shop, "/src/modules/store/shop/main.ts", false);
      gather(chat, "/src/modules/supportcenter/site/main.ts", true);
      // It waits for the page's settings, and so keeps a file of its own.
      for (const id of shop) if (id.endsWith("/store/shop/main.ts")) shop.delete(id);
    },
  };
}

export default defineConfig({
  resolve: { alias: { "@": fileURLToPath(new URL("src", import.meta.url)) } },
  plugins: [vue(), fewFiles(), icons({ folder: "src/modules/store" })],
  define: { __VUE_OPTIONS_API__: false },
  publicDir: false,
  build: {
    target: "es2022",
    emptyOutDir: false,
    rolldownOptions: {
      checks: { bundlerTimings: false },
      input: ["loja.html", "chat.html"],
      output: {
        entryFileNames: "assets/[name]-[hash].js",
        chunkFileNames: "assets/loja-[name]-[hash].js",
        assetFileNames: "assets/loja-[name]-[hash][extname]",
      },
    },
  },
});
