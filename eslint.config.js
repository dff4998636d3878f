import vue from "eslint-plugin-vue";
import tseslint from "typescript-eslint";
import { layout } from "./scripts/lint/layout.js";

const kitOnly = {
  paths: [],
  patterns: [
    { group: ["element-plus", "element-plus/*"], message: "Screens use the system's own controls by name (src/core/kit)." },
    { group: ["ag-grid-*"], message: "Use <f-grid> (src/core/kit)." },
  ],
};

export default tseslint.config(
  { ignores: ["schema/gen", "dist", ".data", ".cache", "src/kit.d.ts"] },
  ...tseslint.configs.recommended,
  ...vue.configs["flat/essential"],
  {
    files: ["**/*.vue"],
    languageOptions: { parserOptions: { parser: tseslint.parser } },
  },
  {
    files: ["src/**/*.{ts,vue}"],
    ignores: ["src/core/kit/**"],
    rules: { "no-restricted-imports": ["error", kitOnly] },
  },
  { files: ["src/**/*.{ts,vue}", "gateway/**/*.ts"], plugins: { orbiva: { rules: { layout } } }, rules: { "orbiva/layout": "error" } },
  {
    rules: {
      "no-undef": "off",
      "vue/multi-word-component-names": "off",
      "vue/no-v-html": "error",
      "@typescript-eslint/no-unused-vars": ["error", { argsIgnorePattern: "^_", varsIgnorePattern: "^_" }],
      eqeqeq: ["error", "always", { null: "ignore" }],
    },
  },
);
