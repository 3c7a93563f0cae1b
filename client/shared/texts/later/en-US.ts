import packageRefusals from '../packages/en-US.ts';
import twinRefusals from '../twins/en-US.ts';

export default {
  failure: { code: { ...packageRefusals, ...twinRefusals } },
};
