import { fileURLToPath } from "node:url";
import vue from "@vitejs/plugin-vue";
import components from "unplugin-vue-components/vite";
import { defineConfig } from "vite";
import { icons } from "./scripts/icons.js";
import { kitControls, root } from "./scripts/kit.js";
import { startChunk } from "./scripts/startChunk.js";
import { serviceWorker } from "./scripts/worker.js";

let controls = kitControls();

export default defineConfig({
  resolve: { alias: { "@": fileURLToPath(new URL("src", import.meta.url)) } },
  plugins: [
    vue(),
    icons(),
    serviceWorker(),
    startChunk({
      entry: "/src/main.ts",
      parts: [
        "/src/modules/identity/login/Login.vue",
        "/src/modules/identity/login/AppInstallPrompt.vue",
        "/src/core/connector/CorvaneService.ts",
      ],
      next: [
        "/src/app/modules.ts",
        "/src/app/moduleEntries.ts",
        "/src/core/session/open.ts",
        "/src/app/layout/MainLayout.vue",
        "/src/app/layout/TopBar.vue",
        "/src/app/home/Home.vue",
        "/src/core/crud/CrudScreen.vue",
        // What nearly every register's form is made of.
        "/src/core/kit/form/FormView.vue",
        "/src/core/kit/fields/SelectBox.vue",
        "/src/core/kit/fields/NumberBox.vue",
        "/src/core/kit/fields/Switch.vue",
        "/src/core/tags/TagChip.vue",
        "/src/core/crud/OutsideRecord.vue",
        "/src/core/kit/Tabs.vue",
        "/src/core/kit/TabPane.vue",
        "/src/core/kit/OptionsMenu.vue",
        "/src/core/kit/form/FormItem.vue",
        // Screens that follow what colleagues do.
        "/src/core/realtime/index.ts",
        "/src/core/kit/fields/TextArea.vue",
      ],
      around: [
        "/src/modules/notifications/NotificationBell.vue",
        "/src/modules/onboarding/FirstSteps.vue",
        "/src/modules/privacy/ChangedTerms.vue",
        "/src/modules/training/TrainingAccess.vue",
        "/src/modules/notifications/inbox.ts",
        "/src/modules/notifications/usePushNotifications.ts",
        "/src/modules/identity/users/followPermissions.ts",
        "/src/modules/settings/followSettings.ts",
        "/src/modules/supportcenter/calls/CallHost.vue",
        "/src/modules/teamchat/TeamChatButton.vue",
        "/src/modules/teamchat/counters.ts",
      ],
      daily: [
        "/src/modules/people/Person.vue",
        "/src/modules/products/Produto.vue",
        "/src/modules/orders/Pedido.vue",
        "/src/modules/pos/Pdv.vue",
        "/src/modules/titles/ContasReceber.vue",
      ],
    }),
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
  build: {
    target: "es2022",
    // The editor of e-mails is larger than that of any page, and comes when somebody writes one.
    chunkSizeWarningLimit: 2000,
    // The files of the start are there before anything else asks for them.
    modulePreload: {
      resolveDependencies: (_file, files, { hostType }) =>
        hostType === "js" ? files.filter((file) => !/^assets\/(rolldown-runtime|base|start)-/.test(file)) : files,
    },
    rolldownOptions: {
      // The modules' entry files come together, and one by one where that fails.
      checks: { ineffectiveDynamicImport: false, bundlerTimings: false },
      output: {
        // A shared file would be named after all the screens that load it.
        chunkFileNames: ({ name }) => `assets/${name.split("~")[0]}-[hash].js`,
        assetFileNames: ({ names }) => `assets/${names[0]?.split(/[~.]/)[0]}-[hash][extname]`,
        // Modules moved into common files still run in the order of their imports.
        strictExecutionOrder: true,
        codeSplitting: {
          groups: [
            // What several screens share comes in a few files, instead of one for each small control.
            { name: "shared", minShareCount: 2, entriesAware: true, entriesAwareMergeThreshold: 1_500 },
          ],
        },
      },
    },
  },
});
