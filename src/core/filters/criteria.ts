import type { OperatorJson } from "#schema/metadata/filter_pb.js";
import type { FieldTypeJson, ValuesJson } from "#schema/metadata/metadata_pb.js";

/** A field that criteria may name. Several modules may have one of the same name. */
export interface CriteriaField {
  module?: string;
  /** Heading under which the field is offered. */
  group?: string;
  field: string;
  label?: string;
  fieldType?: FieldTypeJson;
  values?: ValuesJson[];
  lookupComponent?: string;
  /** Where the type alone would offer too many. */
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
  /** An alternative to the criterion before it. */
  filterOperator?: "OR";
}
