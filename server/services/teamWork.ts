import * as tables from './map/index.ts';
import { TwinExecutionService } from './twins/index.ts';
import { cancelJob, startWorkflow } from './workflow/index.ts';

/** What the team asks of this device's agents and jobs; these stand above the businesses that are shared. */
export const teamWork = new TwinExecutionService({
  tables,
  jobs: {
    startWorkflow,
    cancelJob,
    waitForJob: tables.waitForJob,
    waitForExecution: tables.waitForExecution,
  },
});
