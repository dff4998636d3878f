import { fold } from "@/core/format/text";

/** By name, whatever its accents, or by CPF or CNPJ. */
export function finds(main: string): (client: { nome?: string; cpfCnpj?: string }) => boolean {
  const [wanted, digits] = [fold(main.trim()), main.replace(/\W/g, "")];
  return ({ nome, cpfCnpj = "" }) =>
    fold(nome).includes(wanted) || Boolean(digits && cpfCnpj.replace(/\W/g, "").includes(digits));
}
