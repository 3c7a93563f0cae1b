/*
 * Plans which rows get a value in another field, without writing them. The rules that apply to the
 * current release are taken in order, and each ends in a blocking issue, a plan, or both. Values
 * go through `normalizeMigrationValue`; rows whose value doesn't fit are left out and counted.
 */
import type {
  MigrationRule,
  ShellDefinition,
  ShellMigration,
  ShellRelease,
  UpgradeIssue,
  UpgradePreview,
} from '../../records/twinShell.ts';
import type { TwinProjection } from '../../records/twins.ts';
import { blocking } from './difference.ts';
import { normalizeMigrationValue } from './migrationValue.ts';

type Plan = UpgradePreview['migrations'];

/** The values that rows would get from other fields. */
export function planMigrations(
  current: ShellRelease,
  next: ShellRelease,
  projection: TwinProjection,
): { migrations: Plan; issues: UpgradeIssue[] } {
  const issues: UpgradeIssue[] = [];
  const migrations: Plan = [];
  const rules = (next.definition.migrations ?? []).filter(isFor(current)).flatMap(({ rules }) => rules ?? []);
  // Each rule sees the rows as the projection has them, not what earlier rules of the plan would
  // write.
  for (const rule of rules) {
    const { op = null, tableKey, fromFieldKey, toFieldKey } = rule;
    if (op !== 'copy_field') {
      issues.push(blocking('UNSUPPORTED_MIGRATION', { operation: op }));
      continue;
    }
    // The target must be in the next release and the source in the current one, as a field may be
    // in only one of them.
    const target = fieldOf(next.definition, tableKey, toFieldKey);
    if (!target || !fieldOf(current.definition, tableKey, fromFieldKey)) {
      issues.push(blocking('INVALID_MIGRATION_TARGET', { tableKey, key: toFieldKey }));
      continue;
    }
    // A null marks a row whose value can't be converted. It stays in `moved`, so that the
    // difference in length below counts the lost rows.
    const moved = rowsToMove(rule, projection).map(({ rowKey, version, values }) => {
      const result = normalizeMigrationValue(target, values[fromFieldKey], projection);
      return result && { rowKey, baseVersion: version, values: { [toFieldKey]: result.value } };
    });
    const rows = moved.filter(row => row !== null);
    if (rows.length < moved.length) {
      const lost = { tableKey, key: toFieldKey, targetType: target.type, rows: moved.length - rows.length };
      issues.push(blocking('MIGRATION_VALUE_INCOMPATIBLE', lost));
    }
    // The plan is added even if rows were lost or none are left; the issue is what blocks the
    // upgrade.
    migrations.push({ ...rule, rows });
  }
  return { migrations, issues };
}

/** One that names no release is for all. */
const isFor =
  (current: ShellRelease) =>
  ({ fromReleaseId, fromVersion }: ShellMigration): boolean =>
    fromReleaseId ? fromReleaseId === current.releaseId : !fromVersion || fromVersion === current.version;

const fieldOf = ({ tables }: ShellDefinition, tableKey: string, fieldKey: string) =>
  tables?.find(({ key }) => key === tableKey)?.fields?.find(({ key }) => key === fieldKey);

function rowsToMove(
  { tableKey, fromFieldKey, toFieldKey, overwrite }: MigrationRule,
  { entities }: TwinProjection,
) {
  // A target field that holds null still counts as present, so its row is skipped unless
  // `overwrite` is exactly true. Sorting by key makes the plan independent of the order in
  // `entities`; as text, 'orders:r10' comes before 'orders:r2'.
  return Object.values(entities)
    .filter(row => row.tableKey === tableKey && !row.deleted && Object.hasOwn(row.values, fromFieldKey))
    .filter(row => overwrite === true || !Object.hasOwn(row.values, toFieldKey))
    .sort((one, other) => (one.key < other.key ? -1 : 1));
}
