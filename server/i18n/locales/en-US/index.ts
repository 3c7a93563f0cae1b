import type { Catalogue } from '../../index.ts';
import api from './api.ts';

export default { api } satisfies Catalogue;
