/*
 * Describes the fields by which discount rules can be filtered, as plain data without presets.
 */
import { DescontoSchema } from "#schema/desconto/desconto_pb.js";
import type { Catalog } from "../../core/catalogs.ts";

/**
 * The option values are the full enum names that `isActive` and `isCoupon` compare with, so a
 * renamed value has to change in both places.
 */
const catalog: Catalog = {
  module: "desconto",
  record: DescontoSchema,
  // Returns an empty object whatever it is given, so the catalog adds no condition of its own.
  where: () => ({}),
  fields: [
    { fieldName: "nome", label: "Nome", fieldType: "STRING", operator: "CONTAINS" },
    {
      fieldName: "situacao",
      label: "Situação",
      fieldType: "SELECT",
      operator: "EQUALS",
      pin: true,
      values: [
        { value: "SITUACAO_DESCONTO_ATIVO", label: "Ativo" },
        { value: "SITUACAO_DESCONTO_INATIVO", label: "Inativo" },
      ],
    },
    {
      fieldName: "tipo",
      label: "Aplicação",
      fieldType: "SELECT",
      operator: "EQUALS",
      pin: true,
      values: [
        { value: "TIPO_DESCONTO_AUTOMATICO", label: "Automática" },
        { value: "TIPO_DESCONTO_CUPOM", label: "Cupom" },
      ],
    },
    { fieldName: "coupon.code", label: "Cupom", fieldType: "STRING", operator: "CONTAINS" },
    { fieldName: "validadeAte", label: "Vale até", fieldType: "DATE" },
    { fieldName: "cumulativo", label: "Soma a outros descontos", fieldType: "BOOLEAN", operator: "EQUALS" },
  ],
};
export default catalog;
