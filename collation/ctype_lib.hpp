#pragma once
// Text comparison and sort keys under named collations.
