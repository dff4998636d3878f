import type { Component } from "vue";
import type { FilterConditionJson } from "#schema/metadata/filter_pb.js";
import type { AnyRecord, AnyService, FindFilter, GridColumn, ListParams } from "@/core/services/BaseService";
import type { FieldTable } from "@/core/fields/fields";
import type { SummaryItem } from "./summary";

export type { AnyRecord, FindFilter, GridColumn, ListParams };

/** A way to show the list: "list" is the grid, "report" the reports, any other brings a component of its own. */
export interface FindView {
  id: string;
  icon?: string;
  hint?: string;
  /** The commands and the search stay above the view. */
  keepToolbar?: boolean;
  /**
   * Drawn in place of the grid; without one, the screen's slot named after the view is. It gets `service`, `filtersValues`,
   * `records`, and in `parameters` the search as `crudList` takes it; `open-record` opens a record.
   */
  component?: Component;
}

/** HTML of the cell, a style for it, or nothing for the grid's own cell. */
// eslint-disable-next-line @typescript-eslint/no-explicit-any -- each screen knows its own rows
export type CellStyler = (field: string, row: any) => string | object | null | undefined;

/** What the register screen reads from a service besides the base class's members. All may be missing, or change later. */
interface ScreenMembers {
  /** Start values of the search by name. Names that no search field has travel with every list request. */
  filtersModel?: AnyRecord;
  /** The module's default filter, so that the first rows need not wait for the filter catalog. */
  usualFilter?: FilterConditionJson[];
  /** Called with the conditions of each list request, and with the fields of the module's catalog. */
  onFilterConditions?: (conditions: FilterConditionJson[]) => FilterConditionJson[] | undefined | void;
  /** False: hides the main search box. */
  showMainFilter?: boolean;
  /** Conditions that all records of this screen meet, if several screens share a register; the deleted ones are listed by them. */
  ownConditions?: FilterConditionJson[];
  /** False: the server keeps no history and no deleted records. */
  hasHistory?: boolean;
  /** The list loads even while no company is current. */
  allowFindWithoutCurrentOrg?: boolean;
  findViewModes?: (string | FindView)[];
  /** Views beside the usual ones. */
  extraFindViewModes?: FindView[];
  defaultFindViewMode?: string;
  summaryItems?: SummaryItem[];
  styleCell?: CellStyler;
  getReportConfig?: () => { grpcReportCategory: string }[];
  reportConfig?: unknown;
  reportHelpMessage?: string;
  /** The register's table of fields, whose captions the history uses. */
  fields?: FieldTable;
  /** Captions of fields and of coded values in the history, if neither table nor columns have them; an empty text hides the field. */
  historyTexts?: Record<string, string>;
}

export type CrudService = AnyService & ScreenMembers;
