/** The form of a product, which comes after the list. */
export { default as Composicao } from "./form/Composicao.vue";
export { default as MediaGallery } from "./shared/MediaGallery.vue";
export { default as ProductVariations } from "./form/ProductVariations.vue";
export { default as ProdutoCadastro } from "./form/ProdutoCadastro.vue";
export { default as ProdutoCustos } from "./form/ProdutoCustos.vue";
export { default as ProdutoDadosEspecificos } from "./form/ProdutoDadosEspecificos.vue";
export { default as ProdutoDescricao } from "./form/ProdutoDescricao.vue";
export { default as ProdutoEstoque } from "./form/ProdutoEstoque.vue";
export { default as ProdutoFiscal } from "./form/ProdutoFiscal.vue";
export { default as ProdutoLoja } from "./form/ProdutoLoja.vue";
export { default as ProdutoPrecos } from "./form/ProdutoPrecos.vue";
export { default as ProdutoVendas } from "./form/ProdutoVendas.vue";
