import { existsSync, readdirSync } from 'node:fs';
import { basename, join } from 'node:path';
import { DATA_DIR } from '../config.ts';
import { readJsonFile } from './jsonFile.ts';

const PLANDECKS_DIR = join(DATA_DIR, 'plandecks');

/** What lists show of an execution template. */
export interface PlandeckSummary {
  id: string;
  name: string;
  description: string;
  /** The agent that carries it out; empty when none is chosen. */
  agent: string;
  category: string;
  tags: string[];
  version: string;
  updatedAt: string;
  taskCount: number;
  resources: unknown[];
  workflow: unknown[];
}

/** All execution templates whose files can be read. */
export function listPlandecks(): PlandeckSummary[] {
  if (!existsSync(PLANDECKS_DIR)) return [];
  return readdirSync(PLANDECKS_DIR)
    .filter(file => file.endsWith('.json'))
    .flatMap(file => {
      const stored = readJsonFile<Partial<PlandeckSummary>>(join(PLANDECKS_DIR, file), () => ({}));
      return Object.keys(stored).length > 0 ? summarise(basename(file, '.json'), stored) : [];
    });
}

function summarise(
  id: string,
  {
    name = '',
    description = '',
    agent = '',
    category = '',
    tags = [],
    version = '',
    updatedAt = '',
    taskCount = 0,
    resources = [],
    workflow = [],
  }: Partial<PlandeckSummary>,
): PlandeckSummary {
  return {
    id,
    name,
    description,
    agent,
    category,
    tags,
    version,
    updatedAt,
    taskCount,
    resources,
    workflow,
  };
}
