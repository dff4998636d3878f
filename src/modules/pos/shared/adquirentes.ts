/** Card acquirers and voucher companies that most shops work with. */
export interface Adquirente {
  nome: string;
  cnpj: string;
}

export const adquirentes: readonly Adquirente[] = [
  { nome: "Alelo", cnpj: "04740876000125" },
  { nome: "Cielo", cnpj: "01027058000191" },
  { nome: "Getnet", cnpj: "10440482000154" },
  { nome: "Mercado Pago", cnpj: "10573521000191" },
  { nome: "PagSeguro", cnpj: "08561701000101" },
  { nome: "Pluxee", cnpj: "69034668000156" },
  { nome: "Rede", cnpj: "01425787000104" },
  { nome: "Safrapay", cnpj: "58160789000128" },
  { nome: "Stone", cnpj: "16501555000157" },
  { nome: "SumUp", cnpj: "16668076000120" },
  { nome: "Ticket", cnpj: "47866934000174" },
  { nome: "VR", cnpj: "02535864000133" },
];
