const plain = (text = "") => text.normalize("NFD").replace(/\p{M}/gu, "").toLowerCase();

/** By name, whatever its accents, or by CPF or CNPJ. */
export function finds(main: string): (client: { nome?: string; cpfCnpj?: string }) => boolean {
  const [wanted, digits] = [plain(main.trim()), main.replace(/\W/g, "")];
  return ({ nome, cpfCnpj = "" }) =>
    plain(nome).includes(wanted) || Boolean(digits && cpfCnpj.replace(/\W/g, "").includes(digits));
}
