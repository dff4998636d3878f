import { fileURLToPath } from "node:url";
import vue from "@vitejs/plugin-vue";
import components from "unplugin-vue-components/vite";
import { defineConfig } from "vitest/config";
import { icons } from "./scripts/icons.js";
import { kitControls, root } from "./scripts/kit.js";
import { serviceWorker } from "./scripts/worker.js";

let controls = kitControls();

export default defineConfig({
  resolve: { alias: { "@": fileURLToPath(new URL("src", import.meta.url)) } },
  plugins: [
    vue(),
    icons(),
    serviceWorker(),
    components({
      dirs: [],
      dts: false,
      resolvers: [
        (name) => {
          // A control added while the server runs is found at its first use.
          if (!controls.has(name)) controls = kitControls();
          const file = controls.get(name);
          return file && `${root}${file}`;
        },
      ],
    }),
  ],
  build: { target: "es2022", chunkSizeWarningLimit: 1500 },
  test: {
    include: ["src/**/*.test.ts", "gateway/**/*.test.ts", "scripts/**/*.test.ts"],
    environment: "node",
    // Users work in São Paulo time; dates in tests are read there on every machine.
    env: { TZ: "America/Sao_Paulo" },
  },
});
