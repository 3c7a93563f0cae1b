/*
 * Builds the steps of a workflow from lines that the caller feeds in order through `read`. A step
 * heading or an unindented numbered item adds a step, and later lines go to the last one: key
 * lines set a field, and other text goes on with an open field or joins the description. Lines
 * before the first step are dropped.
 */
import type { PlandeckStep } from '../../records/plandecks.ts';
import { createFields } from './fields.ts';
import type { Line } from './lines.ts';

export const STEP_FIELDS: Record<string, Exclude<keyof PlandeckStep, 'index' | 'name'>> = {
  action: 'action',
  'tool used': 'tool',
  tool: 'tool',
  input: 'input',
  output: 'output',
  checkpoint: 'checkpoint',
  description: 'description',
};

/** Reads the lines of the workflow one after another: step headings, or numbered items, with key lines below. */
export function createWorkflowReader() {
  const workflow: PlandeckStep[] = [];
  /** The lines with which the steps begin. */
  const starts: number[] = [];
  const fields = createFields(key => key.toLowerCase() in STEP_FIELDS);

  function begin(step: PlandeckStep, { at }: Line): void {
    workflow.push(step);
    starts.push(at);
    fields.end();
  }

  function read(line: Line): void {
    const { text } = line;
    const heading = fields.holds(line) ? null : /^###\s+step\s+(\d+)([\s\S]*)$/i.exec(text);
    // Indented numbers are no steps: an indented `2. and wait` below a tool goes on with the
    // tool's text.
    const item = line.isIndented ? null : /^(\d+)\. (.*)$/.exec(text);
    const step = workflow.at(-1);
    if (text === '') fields.skipBlankLine(line);
    else if (heading)
      begin(headedStep(Number(heading[1]), heading[2]!.trim().replace(/^[:：]\s*/, '')), line);
    else if (item) begin(listedStep(Number(item[1]), item[2]!), line);
    else if (step) readBelow(step, line);
  }

  function readBelow(step: PlandeckStep, line: Line): void {
    const entry = fields.read(line);
    const field = entry && STEP_FIELDS[entry[0].toLowerCase()];
    if (field === 'description') {
      describe(step, entry![1]);
    } else if (field) {
      fields.begin(entry![1], whole => {
        step[field] = whole;
      });
    } else if (!entry && !(line.isIndented && fields.goOn(line)) && !/^agent:/i.test(line.text)) {
      describe(step, line.text);
    }
  }

  /** Its lines may stand in different places, and some of them may be indented. */
  function describe(step: PlandeckStep, text: string): void {
    // What was there before is kept aside, so the description becomes the earlier text, a line
    // break and the whole new text, and nothing doubles if a longer whole follows.
    const before = step.description && `${step.description}\n`;
    fields.begin(text, whole => {
      step.description = before + whole;
    });
  }

  return { workflow, starts, read, fields };
}

const headedStep = (index: number, name: string): PlandeckStep => ({
  index,
  name,
  description: '',
  action: '',
  tool: '',
  input: '',
  output: '',
  checkpoint: '',
});

function listedStep(index: number, text: string): PlandeckStep {
  // `**Ask** everybody` gives the name `Ask` and the description `everybody`; without bold type
  // the whole text is the name.
  const [, name, description] = /^\*\*(.+?)\*\*([\s\S]*)$/.exec(text) ?? [null, text, ''];
  return { index, name: name!.trim(), description: description!.trim() };
}
