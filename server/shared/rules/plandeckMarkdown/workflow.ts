import type { PlandeckStep } from '../../records/plandecks.ts';
import { createValue, type Line, readKeyLine } from './lines.ts';

const FIELDS: Record<string, 'action' | 'tool' | 'input' | 'output' | 'checkpoint' | 'description'> = {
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
  const value = createValue();

  function begin(step: PlandeckStep): void {
    workflow.push(step);
    value.end();
  }

  function read(line: Line): void {
    const { text } = line;
    const heading = /^###\s+step\s+(\d+)\s*[:：]?(.*)$/i.exec(text);
    const item = line.isIndented ? null : /^(\d+)\. (.*)$/.exec(text);
    const step = workflow.at(-1);
    if (text === '') value.skipBlankLine();
    else if (heading) begin(headedStep(Number(heading[1]), heading[2]!.trim()));
    else if (item) begin(listedStep(Number(item[1]), item[2]!));
    else if (step) readBelow(step, line);
  }

  function readBelow(step: PlandeckStep, line: Line): void {
    const entry = readKeyLine(line);
    const field = entry && FIELDS[entry[0].toLowerCase()];
    if (field) {
      value.begin(entry[1], whole => {
        step[field] = whole;
      });
    } else if (!entry && !(line.isIndented && value.goOn(line)) && !/^agent:/i.test(line.text)) {
      step.description += step.description ? `\n${line.text}` : line.text;
    }
  }

  return { workflow, read, endValue: value.end };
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
  const [, name, description] = /^\*\*(.+?)\*\*(.*)$/.exec(text) ?? [null, text, ''];
  return { index, name: name!.trim(), description: description!.trim() };
}
