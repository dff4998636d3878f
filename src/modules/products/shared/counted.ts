import type { ProdutoJson } from "#schema/produto/produto_pb.js";

/** Units of which there are no parts; weights and volumes have them, also where nobody has ticked it. */
const COUNTED = /^(UN|UND|UNID|PC|PÇ|PCT|CX|DZ|PAR|KIT|FD|FR|GF|LATA|POTE)$/i;

/** Whether a product comes in whole pieces only. */
export const isCounted = ({ un = "", isFracionavel }: ProdutoJson): boolean => !isFracionavel && COUNTED.test(un);
