/*
 * Sets the lint rules for the whole program. Where several entries match a file, the later one
 * wins, so the ready-made sets come first, then rules for some folders, then those for all files,
 * and last the exception for Vue files.
 */
import vue from "eslint-plugin-vue";
import tseslint from "typescript-eslint";
import { layout } from "./scripts/lint/layout.js";

/**
 * The entry that uses this leaves out src/core/kit, where these libraries may be imported.
 */
const kitOnly = {
  paths: [],
  patterns: [
    {
      group: ["element-plus", "element-plus/*"],
      message: "Screens use the system's own controls by name (src/core/kit).",
    },
    { group: ["ag-grid-*"], message: "Use <f-grid> (src/core/kit)." },
  ],
};

/**
 * Shared by both length rules, so that scripts and Vue files keep one limit. A line of 160
 * characters passes if it holds a string.
 */
const longLines = { code: 150, ignoreStrings: true, ignoreTemplateLiterals: true, ignoreRegExpLiterals: true };

/**
 * The last entry must stay behind the general one: it turns max-len off again for Vue files, which
 * vue/max-len measures instead.
 */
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
  {
    files: ["src/**/*.{ts,vue}", "gateway/**/*.ts"],
    plugins: { orbiva: { rules: { layout } } },
    rules: { "orbiva/layout": "error" },
  },
  {
    rules: {
      "no-undef": "off",
      "vue/multi-word-component-names": "off",
      // Functions with such names write fixed texts and escape the rest.
      "vue/no-v-html": ["error", { ignorePattern: "^\\s*(\\w+\\s*\\?\\s*)?[\\w.]*(adge|Html|Pill|Cell)\\(" }],
      "@typescript-eslint/no-unused-vars": ["error", { argsIgnorePattern: "^_", varsIgnorePattern: "^_" }],
      eqeqeq: ["error", "always", { null: "ignore" }],
      // The formatter wraps at 120. What it leaves longer than this is a table or a text that wants a name.
      "max-len": ["error", { ...longLines, ignoreComments: false }],
    },
  },
  {
    files: ["**/*.vue"],
    rules: {
      "max-len": "off",
      "vue/max-len": ["error", { ...longLines, ignoreHTMLAttributeValues: true, ignoreHTMLTextContents: true }],
    },
  },
);
