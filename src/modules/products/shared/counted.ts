import type { ProdutoJson } from "#schema/produto/produto_pb.js";

/** Units of which there are no parts; weights and volumes have them, also where nobody has ticked it. */
const COUNTED = /^(UN|UND|UNID|PC|PÇ|PCT|CX|DZ|PAR|KIT|FD|FR|GF|LATA|POTE)$/i;

/** Whether a product comes in whole pieces only. */
export const isCounted = ({ un = "", isFracionavel }: ProdutoJson): boolean => !isFracionavel && COUNTED.test(un);

const MEASURED = /^(KG|KILO|QUILO|G|GR|MG|TON|T|L|LT|LTR|LITRO|ML|M|MT|METRO|CM|MM|KM|M2|M²|M3|M³|H|HR|HORA)S?$/i;

/** Whether a product is sold by weight, volume, length or time, of which there are parts of any size. */
export const isMeasured = ({ un = "", isFracionavel }: ProdutoJson): boolean => isFracionavel || MEASURED.test(un);
