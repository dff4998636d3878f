/** The build of the online store and of the chat on companies' sites: they share no file with the system, so that they stay small. */
import { fileURLToPath } from "node:url";
import vue from "@vitejs/plugin-vue";
import { defineConfig } from "vite";
import { icons } from "./scripts/icons.js";

export default defineConfig({
  resolve: { alias: { "@": fileURLToPath(new URL("src", import.meta.url)) } },
  plugins: [vue(), icons({ folder: "src/modules/store" })],
  define: { __VUE_OPTIONS_API__: false },
  publicDir: false,
  build: {
    target: "es2022",
    emptyOutDir: false,
    rolldownOptions: {
      checks: { bundlerTimings: false },
      input: ["loja.html", "chat.html"],
      output: { entryFileNames: "assets/[name]-[hash].js", chunkFileNames: "assets/loja-[name]-[hash].js", assetFileNames: "assets/loja-[name]-[hash][extname]" },
    },
  },
});
