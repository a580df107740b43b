/*
 * Builds one zstd dictionary at compile time out of two parts, a table of raw bytes and a long
 * text of frequent phrases, and hands out a view of it. The table comes first and the text
 * directly behind it, which is the order zstd's form asks for. Nothing is computed or allocated
 * when the program runs, so no call has to come first and threads share only constant data.
 * Packing and unpacking need the same bytes: a packed block holds distances into the text, so a
 * phrase changed, added or moved would spoil blocks that are already stored.
 */
#include "reduction/common_words.h"

#include <algorithm>
#include <array>
#include <iterator>

namespace zar {
namespace {

// How often which lengths, distances and letters come, in zstd's form.
constexpr std::uint8_t frequencies[] = {
    0x37, 0xa4, 0x30, 0xec, 0x64, 0x00, 0x00, 0x00, 0x44, 0x10, 0xa0, 0x32, 0xc4, 0x39, 0xc3, 0x30,
    0x0c, 0xc3, 0x30, 0x0c, 0xc3, 0x30, 0x0c, 0xc3, 0x30, 0x0c, 0x83, 0x28, 0xf0, 0xb5, 0x11, 0x11,
    0x59, 0xb6, 0x45, 0x76, 0xa3, 0x92, 0xb6, 0x97, 0xdd, 0x2d, 0x85, 0xc1, 0xb4, 0x08, 0xd5, 0x5e,
    0xda, 0xd5, 0xbe, 0xdb, 0x14, 0x11, 0xbf, 0x5d, 0x1b, 0x0a, 0xd5, 0x2f, 0xeb, 0x10, 0x8a, 0xfe,
    0x77, 0x7f, 0xb9, 0x49, 0x76, 0x54, 0x61, 0x2b, 0x1d, 0x9d, 0xf7, 0xce, 0x05, 0xa3, 0x00, 0x18,
    0x0c, 0x14, 0x94, 0x4d, 0x26, 0xa3, 0xe1, 0x80, 0xeb, 0x06, 0x00, 0x04, 0x00, 0x8a, 0x91, 0x4e,
    0x0c, 0xca, 0x07, 0x33, 0x79, 0x30, 0x18, 0x4a, 0x82, 0x20, 0x86, 0x61, 0x14, 0x05, 0x41, 0xc8,
    0x18, 0x63, 0x8c, 0x31, 0x06, 0x19, 0x63, 0x68, 0x68, 0x46, 0x00, 0x00, 0x00, 0x00, 0xf4, 0xb1,
    0xc9, 0xc5, 0x99, 0x98, 0x74, 0x0a, 0x19, 0x23, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00, 0x00,
    0x00, 0x00, 0x01, 0x00, 0x00, 0x00, 0x04, 0x00, 0x00, 0x00, 0x08, 0x00, 0x00, 0x00,
};

// What stands in many projects that have nothing else in common. The most frequent comes last: near is cheap.
constexpr char words[] =
    "************** maximum  similar github.com/ *args, .items()security; i++) {INVALID_probablyrepository"
    " custom outside if hasattr(_UNKNOWNcomponent search previous helper _FAILUREautomatically = await "
    " immediately ensure language block ASSERT_\n\n__all__ = [(ptr), (} catch ( metadatauint32_t"
    " corresponding until _NAMESPACE_LIBRARYexecutable express or related  needs to takes  did not "
    " various DEPRECATEDunshift( correctlyinitialize as well.close(WARNINGstatic_cast<virtual application"
    " rather to do nothing appropriate local  These = 0;\n  getattrbehaviordestroy if we  try to pattern"
    " registered  the original associateddeprecated extra  known  it to set to sizeof(writing against"
    " existssorted(switch  = std: is set so we disableinteger = this\n  }\n}\n\n protocol can't _STRING"
    "offset resolvegenerated = os.pythonsuper( anything  configuration build DEFINE_ cache in self"
    " the last  environment algorithm client If the);\n\nint//\n  //release and notuniqueverify warnings"
    "to avoid want to (e.g.  macros means . All Rights Reserved. most  within true if  an array  Authors."
    " 2.0 (the \"License\") = TrueDEFAULT were futureincluding actually }\n\n  if ( shared ) {\n    // "
    " never  those  TypeError used forif isinstance( connection through during failed field the\n   "
    " used by // If true,  entries sequence  thread  explicitly For example calling there is no   You can"
    ".  It endif  //secondtests  extension  allows  use\n * representation at\n *async  that arechar* "
    " failure  to find . It is  memory  removed reasonglobal  all theSTACK_filter// of }\n  }\n common"
    " running_OBJECT are not\n\nfrom When _INCLUDE_data,  for this  added to characters\n * in  access"
    " we can_ERROR (this {\n  const obtain a copy request \n  }\n\n  const = nullptr;backward compatibility"
    " parent\n// and , self.\n * this not in is an  necessary  invalid use strict still work _DEBUGpolicy"
    ")\n  if write  used in .split(.\n\n        \n    int  read  callback property"
    " ADVISED OF THE POSSIBILITY OF SUCH\n#pragma  SERVICES disclaimer, INCIDENTAL,"
    "modification, are permitted expected WARRANTIES, INCLUDING, BUT NOT(void);\n, EVEN IF "
    "source and binary forms, with or without instancein the file products Note that retain anotherDATA, "
    " mightany purpose  contents of source\n// in the COPYRIGHT HOLDERS  DIRECT, INDIRECT,"
    " LIABILITY, WHETHER IN  THIS SOFTWARE, \n\n    if \n    else in this  range\"\"\"\n\n    );\nint"
    " compiler  ignore targetupdate Part  v2.0 type,  IMPLIED WARRANTIES OF MERCHANTABILITY AND FITNESS"
    " in order to TO, THE IMPLIEDclear() between valid // All ;\n\n// typeof this listthe standard "
    ".\n\nTHE SOFTWARE IS PROVIDED \"AS parameters  structures with the License constructor described in"
    " itselffinally//\n//\n// could OF THIS SOFTWARE;\n\n     OUT OF THE USE the terms of the.  You may"
    "sys.platform============== respectivelySTRICT  their .\n  // NEGLIGENCE OR  Section  for any) {}\n"
    "// 3.::string OR CONSEQUENTIAL DAMAGES  LOSS OF USE, contributors\n//     level  next  typename"
    "\n      //  the source = new  for details key  {\n    const// See print undefined.replace("
    ".\n *\n * This  possible so that RUNTIME change entry are\n//  see the  source codeiterator cannot be"
    ";\n  bool  SPECIAL,  OR PROFITS input  buffer such  use the Librarythe names of derived from a single "
    ". IN NO EVENT SHALL THE this file except\n        \"\"\"\n        );\n\n/**\n *  EXPRESS OR address "
    "=None): needed  uses  Exception  names of  prefix  whether  may not useself):\n        \"\"\" always "
    "insert( not be  what  returned  GCC  have a  multiple notice, \n#else\n# ACTION OF CONTRACT, "
    " OR OTHERWISE, ARISING FROM : public \n// a  \\\n     License as published  filename matches  package "
    "\n// A  this is None,  -*-  TORT from a countoperator=(const variables  reference  promote continue"
    " of its\n\nint \n\n        if endif // All rights reserved. is hereby granted = False); }\n\n  /"
    " being \n// this COPYINGfile,  format and\n//  two -format == 0).h\"\n#include  \"AS IS\" AND "
    " options that can be.append(// the \n    for \nmodule..get(cannot be Object._TYPE interface  passed to"
    " encoding inline void_INTERNAL_ path to )\n\n/*\n * \n  template <typename  it's  like attribute"
    " BE LIABLE FOR ANY  of\n//  */\n    \n  }\n  )\n\n\ndef  if it is off .html parse"
    "\n        try:\n             You should have received a copy  streamthe command  arguments value, "
    " do not break() const { return(self):\n        return self. as the \n      return  testing not found"
    "\nextern \"C\" {\n#endif\n\n and this permission notice appear in overrideversion.\n"
    ", or (at your option) anyThis method  WITHOUT ANY WARRANTY; without even the \n---- mode"
    "):\n        if self._check_ oncepush(time  directory  context  to get  because the status of throw "
    " SPDXfunctions  required SPDX-License-Identifier:  doesn't  directly == 0)\n        else: */\n/*"
    "):\n    \"\"\"\n        for .\n *  the user  the first  = None\n         prior written  be a "
    " is used to based on = {} NULL);\n}\n\n// specified  values CONNECTION WITH THE would find_ the system"
    " handle \n\n    // (int argc_VERSION there are debug path.join( the output )\n\n        # "
    " contains the}\n\n     License.  \n      if ();\n  }\n\n   where the)\n\n    #  int flags);\n bytes"
    " already  be called .  The _H */\n For  available before  warranty of, it  Returns the a different "
    "\n// The  instead of  the current  size of  that both a pointer to  = self. these  about the does not "
    " timeout\n#endif\n\n#\n    assert}\n\n  template can redistribute it and/or modify it);\n\n/*\n *"
    " name, ,\n// but is None: software; you can redistribute it and/ with a _set_state in case  a non-"
    " them  part of the  out , you. The\n        if not self implementation _type( long  processing start "
    "public:\n  ) and  nor  returns a copyright notice and)\n        self._ call  internal: true -----\n"
    " = 0; i <  they are after the);\nvoid&) = delete;\n   the index if it is .h\"\n\nnamespace "
    "at the end of  additional_get_\"\n\n    def __init__(self,  This file is part of  for a .h>\n\n"
    " we don't  details.\n\nexports  more than  the number of  as a .txt the test  to create )\n        if "
    " = [] to make source distribution);\n\n/* value) header ;\n  std::/LICENSEelif );\n\n  //  for each "
    " the same as , so that the resultraise ValueError(;\n};\n\n//, Inc.\n the files .\n */\n#define "
    " since for ( (C)  types  the data ) {\n  if \n    while , then the, int .write( */\n\n/*\n *  line"
    "void * along with this program exceptions import ()\n    \n}\n\nconst *name);\n\n\nconst result "
    ", const char * the type \n\n#if defined(\n\n#ifdef __cplusplus\n}\n#endif\n to a  ===  the\n// "
    "This is the \n            return  just  of a  supporting and its  the following conditions we need to "
    "private:\n  Permission to use, copy, modify,  <http://.\n//\n// This , as  the documentation  some "
    "__name__This library is free the given \n  }\n\n  //  information.\n list of .\n  static if (!"
    " the message  also // see the hope that it will be useful,.  This is .\n    \"\"\"\n    .  If not, see"
    ".\n *\n * The:\n            if  MERCHANTABILITY or FITNESS FOR A ))\n\n#define in a  to check "
    " into the was not specific set(\n */\ntypedef struct  PURPOSE.  See the);\n\n#== ', this () { size_t "
    " C++ .\n//  if the unsigned int  set of  code must !=  class for && this) ||  length of  = false = ("
    ".h>\n#include <()\n\n    // namespace \n */\ntypedef enumThis module size_type--------------] = "
    " object  one of  See https://, the  the name of the an error  has been or other if and only if"
    "\n}\n\n// ,\n    const char *This is a ; either version );\n    }\n    "
    " General Public License for more details. may be used  at least using the = true) {\n        if "
    " to be  no longer option) any later  modify it under the terms)\n        return "
    "ANY WARRANTY; without even the implied warranty otherwise .\n */\n\n#ifndef  a new  must be "
    "}\n\n  void  value is  when the which is , and that) ==  the default .gnu.org/licenses/>.\n a string "
    " in all copies we have)\n      : :\n                        )\n\n\nclass "
    "Redistribution and use in source and binary ) {\n    if (, but This function _H\n\n#include \""
    " should be \n *\n * The \n//\n// This file  to the } else if  on the  can be used to "
    " is distributed in the hope that itthis file except in compliance with the  from the \n\n#endif /* "
    "_H\n#define (const char *) {\n    return should have received a copy of the  an empty  is not None:"
    " provided that the above copyright of this software  as published by the Free Software  you are "
    " and the  for the ";

// The lambda is called on the spot, and constexpr makes the compiler run it, so the finished bytes
// lie in the program as constant data. The array is there before any code runs, hence other static
// objects may ask for it while they are being set up. Mistakes in the copying become compile
// errors as well: a write past the end of the array is not allowed in a constant expression, so
// the program would not build.
constexpr auto both = [] {
    // The length is worked out from the two parts, so an edit of either needs no number changed
    // here. The size of words counts the zero byte that ends a string literal and is no part of
    // the dictionary, hence the less one: for "ab" it is 3, and 2 are taken. With a table of 10
    // bytes the array would then have 12. The braces set it to zeros first; the copies overwrite
    // every byte, since their lengths add up to exactly this size.
    std::array<std::uint8_t, std::size(frequencies) + std::size(words) - 1> made{};
    // To be read from the inside out: ranges::copy puts the table at the front and gives back, as
    // out, the place behind the last byte written, and copy_n goes on from there with the text. So
    // there is neither a gap nor an overlap: after a table of 10 bytes the text begins at index
    // 10. The count has to leave out the same zero byte as the array length does, or the copy
    // would run one byte past the end. The end of the text is also the end of the dictionary, next
    // to the data being packed.
    std::copy_n(words, std::size(words) - 1, std::ranges::copy(frequencies, made.begin()).out);
    // The return type, and with it the type of the constant, is taken from here and includes the
    // length. A longer text therefore makes a longer array by itself, and the view made from it
    // later needs no separate count that could fall out of step.
    return made;
}();

}  // namespace

// The bytes belong to this file and last as long as the program, so a caller may keep the view and
// has nothing to free. Calls from several threads need no lock, because nothing is written after
// the build.
ByteView commonWords() {
    // The view covers table and text together, and it has to reach zstd undivided. Without its
    // leading table the text would be taken for plain content, and blocks packed with the one form
    // would not fit the other.
    return both;
}

}  // namespace zar
