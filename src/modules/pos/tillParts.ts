/** What the till needs once something is sold, or where it has tables. */
export { default as Cancelamento } from "@/modules/nfe/shared/Cancelamento.vue";
export { default as EnderecoCliente } from "@/modules/orders/shared/EnderecoCliente.vue";
export { default as PdvMesa } from "./PdvMesa.vue";
export { default as QuickAddProdutos } from "@/modules/orders/shared/QuickAddProdutos.vue";
export { default as VendaMesas } from "./VendaMesas.vue";
