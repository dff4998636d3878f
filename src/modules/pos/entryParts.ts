/** What asks for more about an item that was entered: its variation, or its area. */
export { default as CalculaMetragem } from "@/modules/products/shared/CalculaMetragem.vue";
export { default as SelectVariationDialog } from "@/modules/products/shared/SelectVariationDialog.vue";
export { default as VariationGridDialog } from "@/modules/products/shared/VariationGridDialog.vue";
