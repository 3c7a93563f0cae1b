import { getJob, updateJob } from '../../../models/job.ts';
import type { Job } from '../../../shared/records/jobs.ts';
import { refusal } from '../refusals.ts';

/** Whoever has taken the app in didn't want its programs to start: they wait until the user starts them. */
export const awaitsUser = ({ appMeta }: Job): boolean =>
  appMeta?.awaitsStart === true && Boolean(appMeta.runtime);

/** Agents and pages can't say yes for the user. */
export function refuseUnasked(app: Job): void {
  if (awaitsUser(app)) throw refusal('startUnasked', { status: 409 });
}

/** The user starts them: from now on they may start by themselves. */
export function allowStart(app: Job): Job {
  if (!awaitsUser(app)) return app;
  const { awaitsStart, ...appMeta } = app.appMeta ?? {};
  updateJob(app.id, { appMeta });
  return getJob(app.id) ?? app;
}
