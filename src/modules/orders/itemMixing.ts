const required = (message: string) => [{ required: true, message, trigger: "blur" }];

/** What a line of a service order cannot do without. */
export const ItemMixing = {
  rules: {
    itemNome: required("Nome"),
    itemQuantidade: required("Quantidade"),
    itemValorUnitario: required("Valor Unitário"),
    un: required("UN é obrigatória"),
  },
};
