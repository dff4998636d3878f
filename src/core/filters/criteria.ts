import type { OperatorJson } from "#schema/metadata/filter_pb.js";
import type { FieldTypeJson, ValuesJson } from "#schema/metadata/metadata_pb.js";

/** A field for criteria. Several modules may have fields of the same name. */
export interface CriteriaField {
  module?: string;
  /** Heading of the field's group. */
  group?: string;
  field: string;
  label?: string;
  fieldType?: FieldTypeJson;
  values?: ValuesJson[];
  lookupComponent?: string;
  /** Allowed operators, if the field's type has too many. */
  operators?: OperatorJson[];
}

/** One condition of an audience. */
export interface Criterion {
  module?: string;
  field: string;
  label?: string;
  fieldType?: FieldTypeJson;
  operator?: OperatorJson;
  /** Several values are joined with commas. */
  value: unknown;
  lookupValue?: string;
  /** "OR" makes the criterion an alternative to the one before. */
  filterOperator?: "OR";
}
